import { type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import type { MessageOrder } from '@/services/chat/chat-records';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

// This file stores the system messages that an owner's device still has to send to a group.
// Otherwise they would get lost if the app is closed, the device is offline or the group's key is
// missing.

export interface OwedLine {
  text: string;
  /** The system message's place in the chat. Missing until this device shows the message. */
  order?: MessageOrder;
}

const inTurn = createKeyedQueue();

const keyOf = (did: Did, groupId: string): string => `group-lines.${didHex(did)}.${groupId}`;

async function read(key: string): Promise<OwedLine[]> {
  const stored = await kvGet(key).catch(nothingIfDamaged);
  return Array.isArray(stored) ? stored : [];
}

const isSame = (a: OwedLine, b: OwedLine): boolean =>
  a.text === b.text && a.order?.seq === b.order?.seq;

/** Changes a group's stored system lines that still have to be sent. Never fails. */
const change = (
  did: Did,
  groupId: string,
  next: (lines: OwedLine[]) => OwedLine[],
): Promise<void> =>
  inTurn(keyOf(did, groupId), async () => {
    const lines = next(await read(keyOf(did, groupId)));
    await (lines.length > 0 ? kvSet(keyOf(did, groupId), lines) : kvRemove(keyOf(did, groupId)));
  }).catch(logFailure('[group-lines] 待发群系统消息保存失败:'));

export const owedLines = (did: Did, groupId: string): Promise<OwedLine[]> =>
  inTurn(keyOf(did, groupId), () => read(keyOf(did, groupId)));

/**
 * Stores a system message that must still be sent. It replaces the copy that was stored before the
 * message had its place in the chat.
 */
export const noteOwedLine = (did: Did, groupId: string, line: OwedLine): Promise<void> =>
  change(did, groupId, (lines) => [
    ...lines.filter((other) => !isSame(other, { text: line.text }) && !isSame(other, line)),
    line,
  ]);

export const settleOwedLine = (did: Did, groupId: string, line: OwedLine): Promise<void> =>
  change(did, groupId, (lines) => lines.filter((other) => !isSame(other, line)));
