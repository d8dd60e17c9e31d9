import { formatDaySeparator, sameDay } from '@/lib/time-format';
import type { ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import { lastingIdOf } from '@/services/chat/messages/message-ids';
import { retranslateSystem } from '@/services/chat-list/retranslate-system';

/** Each id stays the same while the item is shown. */
export type ChatItem =
  | { kind: 'sep'; id: string; label: string }
  /** A line that the app wrote itself. */
  | { kind: 'sys'; id: string; text: string }
  /**
   * In groups, `showAvatar` marks a message that shows its sender. The sender's next ones don't.
   */
  | { kind: 'msg'; id: MessageRowId; message: ChatMessage; showAvatar?: boolean };

/** Lists the messages, with a separator before each day. `dayLabel` gives the day's name. */
export function buildItems(
  messages: readonly ChatMessage[],
  dayLabel: (ts: number) => string = (ts) => formatDaySeparator(ts),
): ChatItem[] {
  let previous = 0;
  return messages.flatMap((message) => {
    const { ts, system, text } = message;
    const id = lastingIdOf(message);
    const isSameDay = previous !== 0 && sameDay(previous, ts);
    previous = ts;
    const item: ChatItem = system
      ? { kind: 'sys', id, text: retranslateSystem(text) }
      : { kind: 'msg', id, message };
    return isSameDay ? item : [{ kind: 'sep', id: `sep-${id}`, label: dayLabel(ts) }, item];
  });
}
