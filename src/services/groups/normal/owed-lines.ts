import { type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import type { MessageOrder } from '@/services/chat/chat-records';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

// What the app tells a group in its owner's name, until it is out: the owner may be interrupted, offline,
// or still without the group's key.

export interface OwedLine {
  text: string;
  /** Missing until it shows on this device. */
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

/** Never fails. */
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

/** One that has its place now takes that of its former self. */
export const noteOwedLine = (did: Did, groupId: string, line: OwedLine): Promise<void> =>
  change(did, groupId, (lines) => [
    ...lines.filter((other) => !isSame(other, { text: line.text }) && !isSame(other, line)),
    line,
  ]);

export const settleOwedLine = (did: Did, groupId: string, line: OwedLine): Promise<void> =>
  change(did, groupId, (lines) => lines.filter((other) => !isSame(other, line)));
