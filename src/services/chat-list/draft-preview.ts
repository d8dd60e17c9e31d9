import type { ChatMessage } from '@/services/chat/chat-records';
import type { ConversationDraft } from '@/services/chat/conversation-draft';

export const DRAFT_PREFIX = '草稿：';
/**
 * The space at the end belongs to the key in the catalogs. The one that is shown is added by
 * `MentionBadge`.
 */
export const MENTION_BADGE_TEXT = '[有人@我] ';
export const MENTION_BADGE_COLOR = '#EF4444';

export type PrefixKind = 'draft' | 'mention';

export interface Preview {
  prefix?: string;
  text: string;
  prefixKind?: PrefixKind;
}

export function createDraftPreview(texts: { draftPrefix: string; mentionBadgeText: string }) {
  return {
    /** Returns the second line of a row: the draft if there is one, otherwise the last message. */
    previewFor(draft: ConversationDraft | undefined, text: string, mentionedMe = false): Preview {
      if (draft?.text.trim()) {
        return { prefix: texts.draftPrefix, text: draft.text, prefixKind: 'draft' };
      }
      return mentionedMe
        ? { prefix: texts.mentionBadgeText, text, prefixKind: 'mention' }
        : { text };
    },
  };
}

export const { previewFor } = createDraftPreview({
  draftPrefix: DRAFT_PREFIX,
  mentionBadgeText: MENTION_BADGE_TEXT,
});

/** Only messages from other people count as mentions. */
export const isMention = (
  { fromMe, system, undecryptable, text }: ChatMessage,
  mentionsMe: (text: string) => boolean,
): boolean => !fromMe && !system && !undecryptable && mentionsMe(text);

export const hasMentionOfMe = (
  messages: readonly ChatMessage[],
  mentionsMe: (text: string) => boolean,
): boolean => messages.some((message) => isMention(message, mentionsMe));

export function previewPrefixOf(row: {
  hasDraft: boolean;
  mentionedMe: boolean;
}): PrefixKind | undefined {
  if (row.hasDraft) return 'draft';
  return row.mentionedMe ? 'mention' : undefined;
}
