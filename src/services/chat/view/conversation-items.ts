import { formatDaySeparator, sameDay } from '@/lib/time-format';
import type { ChatMessage } from '@/services/chat/chat-records';

export type ChatItem =
  { kind: 'sep'; id: string; label: string } | { kind: 'msg'; id: string; message: ChatMessage };

/** The messages with a separator before each day. `dayLabel` names the day of a time. */
export function buildItems(
  messages: readonly ChatMessage[],
  dayLabel: (ts: number) => string = (ts) => formatDaySeparator(ts),
): ChatItem[] {
  let previous = 0;
  return messages.flatMap((message) => {
    const { id, ts } = message;
    const isSameDay = previous !== 0 && sameDay(previous, ts);
    previous = ts;
    const item: ChatItem = { kind: 'msg', id, message };
    return isSameDay ? item : [{ kind: 'sep', id: `sep-${id}`, label: dayLabel(ts) }, item];
  });
}
