import type { ChatMessage } from '@/services/chat/chat-records';

type Edit = Required<Pick<ChatMessage, 'text' | 'editedAt'>>;

/**
 * How many edits of a message are kept. Without a limit, a peer could edit a message until no phone
 * can load it and its chat any more.
 */
const EDITS_MAX = 20;

/** Whether the edit replaces the present text. Every device must decide in the same way. */
export function isLaterEdit(edit: Edit, { text, editedAt = 0 }: ChatMessage): boolean {
  return edit.editedAt === editedAt ? editedAt > 0 && edit.text > text : edit.editedAt > editedAt;
}

/**
 * The clock for a new edit. It is later than all known edits, even if this device's clock is slow.
 */
export const clockOfNewEdit = ({ editedAt, ts }: ChatMessage, now: number): number =>
  Math.max(now, (editedAt ?? ts) + 1);

/** Applies an edit. The history keeps the original text and the last `EDITS_MAX` edits. */
export function withText(message: ChatMessage, { text, editedAt }: Edit): ChatMessage {
  const [first = { text: message.text, ts: message.ts }, ...later] = message.edits ?? [];
  const latest = [...later, { text, ts: editedAt }].slice(-EDITS_MAX);
  return { ...message, text, editedAt, edits: [first, ...latest] };
}

/** Restores the text from before the edit at `since`, without that edit and all later ones. */
export function withoutEdits(message: ChatMessage, since: number): ChatMessage {
  const { edits: history = [], editedAt: _, ...rest } = message;
  const edits = history.filter(({ ts }) => ts < since);
  const last = edits.at(-1);
  if (!last) return message;
  const before = { ...rest, text: last.text };
  return edits.length > 1 ? { ...before, editedAt: last.ts, edits } : before;
}
