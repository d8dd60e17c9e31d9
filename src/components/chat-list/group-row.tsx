import { router } from 'expo-router';
import { GroupAvatar } from '@/components/avatar/group-avatar';
import { useGroup } from '@/components/groups/hooks/use-group';
import { useMayWrite } from '@/components/groups/hooks/use-may-write';
import { useEveryMinute } from '@/hooks/use-every-minute';
import { useMySignPub } from '@/hooks/use-my-sign-pub';
import { usePersonName } from '@/hooks/use-person';
import { useLocale, useT } from '@/i18n/i18n';
import { formatGroupJoinPreviewMembers } from '@/lib/group-member-count';
import { formatListTime } from '@/lib/time-format';
import type { Conversation } from '@/services/chat/chat-records';
import { previewFor } from '@/services/chat-list/draft-preview';
import { retranslateSystem } from '@/services/chat-list/retranslate-system';
import {
  hasUnsent,
  lastMessageText,
  mentionTargetOf,
  showRowReadReceipt,
} from '@/services/chat-list/row-rules';
import {
  conversationSessionId,
  isUserMessagePreview,
  lastMessage,
  messagePreviewIcon,
  requestLocate,
  useAuth,
} from '@/state/chats';
import { isPrefMuted, useConvPref } from '@/state/conv-prefs';
import { useMuteAllUntil } from '@/state/groups';
import { usePrivacyMemberCount } from '@/state/privacy-member-count';
import { ConversationRow } from './conversation-row';
import type { ConvRowControl } from './row-control';
import { RowShell } from './row-shell';

/**
 * The row of a group. For a private group it shows the number of members instead of the last
 * message.
 */
export function GroupRow({ c, ctl }: { c: Conversation; ctl: ConvRowControl }) {
  // The React Compiler must not cache names, times and mutes: they depend on stores and on the
  // clock, which it takes for constant.
  'use no memo';
  useEveryMinute();
  const t = useT();
  const isPrivacy = c.kind === 'privacy';
  const title = c.name || t('群聊');
  const last = lastMessage(c);
  const pref = useConvPref(conversationSessionId(c.id) ?? '');
  const mention = mentionTargetOf(c, useMyNameIn(c));
  const summary = useSummary(c);
  const mayWrite = useMayWrite();
  // Renders the row again when the owner forbids all members to write, or allows it again.
  useMuteAllUntil(c.groupId ?? '');
  // If the user is muted or has left the group, the draft isn't shown, because they can neither
  // send nor change it.
  const draft = pref.draft && mayWrite(c) ? pref.draft : undefined;
  const { prefix, text, prefixKind } = previewFor(draft, summary, mention !== null);
  const hasDraft = prefixKind === 'draft';
  const author = useAuthor(c);

  function open(): void {
    if (mention) requestLocate(c.id, mention);
    router.push({ pathname: '/group/[id]', params: { id: c.id } });
  }

  return (
    <RowShell c={c} title={title} ctl={ctl} onOpen={open}>
      <ConversationRow
        avatar={<GroupAvatar groupId={c.groupId ?? ''} size={48} isPrivacy={isPrivacy} />}
        title={title}
        preview={text}
        previewRaw={hasDraft || (!isPrivacy && !!last && isUserMessagePreview(last))}
        previewPrefix={author && !hasDraft ? t('{name}：', { name: author }) : undefined}
        previewIcon={(!isPrivacy && !prefix && last && messagePreviewIcon(last)) || undefined}
        mentionedMe={prefixKind === 'mention'}
        hasDraft={hasDraft}
        time={last && formatListTime(last.ts)}
        muted={isPrefMuted(pref)}
        pinned={pref.pinned}
        unread={c.unread}
        hasUnsent={hasUnsent(c)}
        readReceipt={!isPrivacy && showRowReadReceipt(last, !!prefix)}
      />
    </RowShell>
  );
}

function useSummary(c: Conversation): string {
  'use no memo';
  const t = useT();
  const locale = useLocale();
  const { did } = useAuth();
  const { groupId, isPrivate, membershipText } = useGroup(c);
  const privacyCount = usePrivacyMemberCount(did, groupId, isPrivate);
  const last = lastMessage(c);
  if (isPrivate && membershipText) return t(membershipText);
  if (isPrivate) return privacyCount ? formatGroupJoinPreviewMembers(privacyCount, locale, t) : '';
  return last?.system ? retranslateSystem(last.text) : lastMessageText(last, t);
}

/**
 * The author of the last message. Empty for private groups, and if the last message is from the
 * app.
 */
function useAuthor(c: Conversation): string {
  const t = useT();
  const last = lastMessage(c);
  const name = usePersonName(last?.fromMe ? undefined : last?.senderDid);
  if (c.kind === 'privacy' || !last || last.system || last.meeting) return '';
  return last.fromMe ? t('我') : name;
}

/**
 * The name by which mentions refer to this user: the DID, or the signing key in a private group.
 */
function useMyNameIn({ kind, groupId = '' }: Conversation): string | null {
  const { did } = useAuth();
  const isPrivacy = kind === 'privacy';
  const signPub = useMySignPub(isPrivacy ? groupId : '');
  return isPrivacy ? signPub : did;
}
