import { router } from 'expo-router';
import { BuiltinAvatar } from '@/components/avatar/builtin-avatar';
import { useT } from '@/i18n/i18n';
import { shortDid } from '@/lib/did';
import type { Conversation } from '@/services/chat/chat-records';
import { ConversationRow } from './conversation-row';
import type { ConvRowControl } from './row-control';
import { RowShell } from './row-shell';

const NO_MARKS = { mentionedMe: false, hasDraft: false, muted: false, pinned: false };

/**
 * Replaces a row that can't be drawn because of damaged messages. It reads none of them, so the
 * user can still open or delete the conversation.
 */
export function PlainRow({ c, ctl }: { c: Conversation; ctl: ConvRowControl }) {
  const t = useT();
  const { id, did, groupId, unread } = c;
  const title = c.name || (groupId ? t('群聊') : shortDid(did));
  const pathname = groupId ? '/group/[id]' : '/chat/[id]';
  return (
    <RowShell
      c={c}
      title={title}
      ctl={ctl}
      onOpen={() => router.push({ pathname, params: { id } })}
    >
      <ConversationRow
        avatar={<BuiltinAvatar seed={did || id} size={48} />}
        title={title}
        preview="无法显示此内容"
        previewRaw={false}
        {...NO_MARKS}
        unread={unread}
        hasUnsent={false}
        readReceipt={false}
      />
    </RowShell>
  );
}
