import { router } from 'expo-router';
import { Avatar } from '@/components/avatar/avatar';
import { useEveryMinute } from '@/hooks/use-every-minute';
import { usePersonName } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { formatListTime } from '@/lib/time-format';
import type { Conversation } from '@/services/chat/chat-records';
import { previewFor } from '@/services/chat-list/draft-preview';
import { hasUnsent, lastMessageText, showRowReadReceipt } from '@/services/chat-list/row-rules';
import { usePeerAvatarRef } from '@/services/contacts/peer-profiles';
import {
  conversationSessionId,
  displayName,
  isUserMessagePreview,
  lastMessage,
  messagePreviewIcon,
} from '@/state/chats';
import { useContact } from '@/state/contacts';
import { isPrefMuted, useConvPref } from '@/state/conv-prefs';
import { ConversationRow } from './conversation-row';
import type { ConvRowControl } from './row-control';
import { RowShell } from './row-shell';

export function DirectRow({ c, ctl }: { c: Conversation; ctl: ConvRowControl }) {
  // The React Compiler must not cache names, times and mutes: they depend on stores and on the
  // clock, which it takes for constant.
  'use no memo';
  useEveryMinute();
  const t = useT();
  const last = lastMessage(c);
  const pref = useConvPref(conversationSessionId(c.id) ?? '');
  const title = usePersonName(c.did, displayName(c));
  const avatarRef = usePeerAvatarRef(c.did);
  // A draft for a blocked person isn't shown, because the user can neither send nor change it.
  const draft = useContact(c.did)?.state === 'blocked' ? undefined : pref.draft;
  const { prefix, text, prefixKind } = previewFor(draft, lastMessageText(last, t));
  const hasDraft = prefixKind === 'draft';

  return (
    <RowShell
      c={c}
      title={title}
      ctl={ctl}
      onOpen={() => router.push({ pathname: '/chat/[id]', params: { id: c.id } })}
    >
      <ConversationRow
        avatar={<Avatar did={c.did} size={48} avatarRef={avatarRef} />}
        title={title}
        preview={text}
        previewRaw={hasDraft || (!!last && isUserMessagePreview(last))}
        previewIcon={(!prefix && last && messagePreviewIcon(last)) || undefined}
        mentionedMe={false}
        hasDraft={hasDraft}
        time={last && formatListTime(last.ts)}
        muted={isPrefMuted(pref)}
        pinned={pref.pinned}
        unread={c.unread}
        hasUnsent={hasUnsent(c)}
        readReceipt={showRowReadReceipt(last, !!prefix)}
      />
    </RowShell>
  );
}
