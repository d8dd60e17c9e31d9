import type { ChatMessage } from '@/services/chat/chat-records';

type Edit = Required<Pick<ChatMessage, 'text' | 'editedAt'>>;

/** Whether the edit counts more than the text that is there. Every device has to decide the same. */
export function isLaterEdit(edit: Edit, { text, editedAt = 0 }: ChatMessage): boolean {
  return edit.editedAt === editedAt ? editedAt > 0 && edit.text > text : edit.editedAt > editedAt;
}

/** The clock for a new edit: it counts more than all that are here, whatever the time. */
export const clockOfNewEdit = ({ editedAt, ts }: ChatMessage, now: number): number =>
  Math.max(now, (editedAt ?? ts) + 1);

/** The history begins with the first text. */
export function withText(message: ChatMessage, { text, editedAt }: Edit): ChatMessage {
  const { edits = [{ text: message.text, ts: message.ts }] } = message;
  return { ...message, text, editedAt, edits: [...edits, { text, ts: editedAt }] };
}

/** As it was before this edit and all later ones. */
export function withoutEdits(message: ChatMessage, since: number): ChatMessage {
  const { edits: history = [], editedAt: _, ...rest } = message;
  const edits = history.filter(({ ts }) => ts < since);
  const last = edits.at(-1);
  if (!last) return message;
  const before = { ...rest, text: last.text };
  return edits.length > 1 ? { ...before, editedAt: last.ts, edits } : before;
}
