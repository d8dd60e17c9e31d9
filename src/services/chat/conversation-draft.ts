import type { ConversationDraft } from '@/services/account/conv-prefs/conv-pref-model';

export type { ConversationDraft } from '@/services/account/conv-prefs/conv-pref-model';

interface DraftDetails extends Pick<ConversationDraft, 'mentions' | 'replyToMessageId'> {
  now: number;
}

/** Returns undefined if nothing was typed: a reply without a text is no draft. */
export function makeDraft(
  text: string,
  { mentions, replyToMessageId, now }: DraftDetails,
): ConversationDraft | undefined {
  if (text.trim() === '') return undefined;
  return {
    text,
    ...(mentions?.length ? { mentions } : {}),
    ...(replyToMessageId ? { replyToMessageId } : {}),
    updatedAt: now,
  };
}

/** The initial content of the message field. */
export const restoreDraft = (draft?: ConversationDraft) => ({
  text: draft?.text ?? '',
  mentions: draft?.mentions ?? [],
  replyToMessageId: draft?.replyToMessageId,
});

export const lastActiveAtOf = (draft: ConversationDraft | undefined, lastTs: number): number =>
  Math.max(draft?.updatedAt ?? 0, lastTs);
