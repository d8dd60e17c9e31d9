import { bytesToHex } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import { type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { primitives } from '@/platform/primitives';
import { kvGet, kvRemove, kvSet } from '@/state/persist';
import { readKnownKeys } from './group-keyring';
import { sealingGroupKey } from './owed-rotation';
import { isKeyConfirmed, isKeyDisputed } from './unconfirmed-keys';

// Remembers which of this device's texts were encrypted with a group key that may be false. If it
// turns out to be false, nobody could read them, and they have to be sent again.

/** Group stores keep messages for two weeks, so nobody can be missing older ones. */
const KEPT_MS = 14 * 24 * 3_600_000;
const PRINT_LENGTH = 16;

/** Texts that were written one after another with the same key. */
export interface Stretch {
  epoch: number;
  /** The beginning of the key's hash. */
  print: string;
  /** The number of the first text. */
  from: number;
  /** The number of the last text. Missing while the key is in use. */
  to?: number;
  /** The server time at which the first text was sent. */
  since: number;
}

const inTurn = createKeyedQueue();

const entryOf = (did: Did, groupId: string): string =>
  `group-texts-unconfirmed.${didHex(did)}.${groupId}`;

async function read(entry: string): Promise<readonly Stretch[]> {
  const stored = await kvGet(entry).catch(nothingIfDamaged);
  const oldest = serverTimeNow() - KEPT_MS;
  return Array.isArray(stored) ? stored.filter(({ since }: Stretch) => since > oldest) : [];
}

const write = (entry: string, stretches: readonly Stretch[]): Promise<void> =>
  stretches.length > 0 ? kvSet(entry, stretches) : kvRemove(entry);

const printOf = (key: Uint8Array): string =>
  bytesToHex(primitives.sha256(key)).slice(0, PRINT_LENGTH);

/**
 * Call this before a text with the number `seq` is encrypted. Notes it if the group's key may be
 * false. That is written only once for each key. Never fails: on a full disk, texts still go out.
 */
export const noteTextKey = (did: Did, groupId: string, seq: number): Promise<void> =>
  inTurn(entryOf(did, groupId), async () => {
    const current = await sealingGroupKey(did, groupId);
    if (!current) return;
    const { keyEpoch: epoch, key } = current;
    const print = printOf(key);
    const stretches = await read(entryOf(did, groupId));
    const last = stretches.at(-1);
    const isRunning = last !== undefined && last.to === undefined;
    if (isRunning && last.epoch === epoch && last.print === print) {
      if (seq >= last.from) return;
      return write(entryOf(did, groupId), [...stretches.slice(0, -1), { ...last, from: seq }]);
    }
    const isConfirmed = await isKeyConfirmed(did, groupId, epoch);
    if (isConfirmed && !isRunning) return;
    const ended = isRunning ? [...stretches.slice(0, -1), { ...last, to: seq - 1 }] : stretches;
    const next = { epoch, print, from: seq, since: serverTimeNow() };
    await write(entryOf(did, groupId), isConfirmed ? ended : [...ended, next]);
  }).catch(logFailure('[group-key] key of a text not noted:'));

/**
 * Finds the texts that were encrypted with a key that has turned out to be false. Forgets those
 * whose key has been confirmed.
 */
export const findLostTexts = (did: Did, groupId: string): Promise<readonly Stretch[]> =>
  inTurn(entryOf(did, groupId), async () => {
    const lost: Stretch[] = [];
    const left: Stretch[] = [];
    const stretches = await read(entryOf(did, groupId));
    for (const stretch of stretches) {
      const verdict = await judge(did, groupId, stretch);
      if (verdict === 'unknown') left.push(stretch);
      // The stretch ends here. Otherwise the first of its texts that is sent again would end it, and
      // the others would be forgotten if the app closed then.
      if (verdict === 'lost') lost.push({ to: Number.MAX_SAFE_INTEGER, ...stretch });
    }
    if (left.length < stretches.length) await write(entryOf(did, groupId), [...lost, ...left]);
    return lost;
  });

/** Call this after the texts were sent again. */
export const forgetLostTexts = (did: Did, groupId: string, lost: Stretch): Promise<void> =>
  inTurn(entryOf(did, groupId), async () => {
    const isOther = ({ print, from }: Stretch) => print !== lost.print || from !== lost.from;
    await write(entryOf(did, groupId), (await read(entryOf(did, groupId))).filter(isOther));
  });

/** Forgets all texts, because the user has left the group. */
export const forgetTextKeys = (did: Did, groupId: string): Promise<void> =>
  inTurn(entryOf(did, groupId), () => kvRemove(entryOf(did, groupId)));

/** Whether the others could read texts that were encrypted with this key. */
async function judge(
  did: Did,
  groupId: string,
  { epoch, print }: Stretch,
): Promise<'read' | 'lost' | 'unknown'> {
  const current = await sealingGroupKey(did, groupId);
  if (!current) return 'unknown';
  const key = (await readKnownKeys(did, groupId)).keys.get(epoch);
  if (!key || printOf(key) !== print) return 'lost';
  if (await isKeyConfirmed(did, groupId, epoch)) return 'read';
  // Members have given different keys, and the owner has ended that with a new one. It isn't known
  // who could read the texts.
  const isSettled = await isKeyConfirmed(did, groupId, current.keyEpoch);
  return isSettled && (await isKeyDisputed(did, groupId, epoch)) ? 'lost' : 'unknown';
}
