import type { ChatMessage } from '@/services/chat/chat-records';

type Edit = Required<Pick<ChatMessage, 'text' | 'editedAt'>>;

/** A peer could edit on and on, until no phone can load the message any more, nor its chat. */
const EDITS_MAX = 20;

/** Whether the edit counts more than the text that is there. Every device has to decide the same. */
export function isLaterEdit(edit: Edit, { text, editedAt = 0 }: ChatMessage): boolean {
  return edit.editedAt === editedAt ? editedAt > 0 && edit.text > text : edit.editedAt > editedAt;
}

/** The clock for a new edit: it counts more than all that are here, whatever the time. */
export const clockOfNewEdit = ({ editedAt, ts }: ChatMessage, now: number): number =>
  Math.max(now, (editedAt ?? ts) + 1);

/** The history begins with the first text, whatever has to go. */
export function withText(message: ChatMessage, { text, editedAt }: Edit): ChatMessage {
  const [first = { text: message.text, ts: message.ts }, ...later] = message.edits ?? [];
  const latest = [...later, { text, ts: editedAt }].slice(-EDITS_MAX);
  return { ...message, text, editedAt, edits: [first, ...latest] };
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
