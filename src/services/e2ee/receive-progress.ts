import { chatKv } from '@/core/message-deps';
import { receivedInteger } from '@/lib/received-values';
import { forPeerDevice } from './session-entries';

const MAX_CHAINS = 8;
const CUTOFF = '#cut';
/**
 * Only the latest chains of messages are kept for each device. This entry has the time when the
 * newest decrypted message of the removed chains was encrypted.
 */
const FORGOTTEN = '#forgotten';

/**
 * How far the messages of a peer's device were received. The device numbers its messages in chains,
 * and begins a new chain after each answer. Each chain has the number of its next expected message,
 * oldest chain first. Entries that begin with "#" tell when a chain's newest decrypted message was
 * encrypted, or, in `CUTOFF`, up to which number messages were received before the app counted them
 * by chains.
 */
export type ChainProgress = Record<string, number>;

const chainsKey = (place: string) => `dr.chainn.v1.${place}`;
const sequenceKey = (place: string) => `dr.peerseq.v1.${place}`;

const nothing = () => undefined;

const latestOn = (chainId: string) => `#${chainId}`;

/**
 * Messages of this chain that were encrypted up to the returned time may already have been
 * decrypted. The number of the next expected message doesn't tell, because some are decrypted
 * before their turn, and the numbers of old chains are deleted.
 */
export const openedUpTo = (progress: ChainProgress, chainId: string): number =>
  Math.max(progress[latestOn(chainId)] ?? -1, progress[FORGOTTEN] ?? -1);

async function readChains(place: string): Promise<ChainProgress> {
  const stored = await chatKv().get(chainsKey(place));
  return Object.fromEntries(
    Object.entries(Object(stored)).filter((entry): entry is [string, number] =>
      Number.isSafeInteger(entry[1]),
    ),
  );
}

async function readSequence(place: string): Promise<number | undefined> {
  const stored = await chatKv().get(sequenceKey(place));
  // Earlier versions of the app stored the sequence number from a message without checking it.
  return receivedInteger(stored);
}

async function writeChain(
  place: string,
  chainId: string,
  next: number,
  sealedAt: number,
): Promise<void> {
  const progress = { ...(await readChains(place)), [chainId]: next };
  if (sealedAt > openedUpTo(progress, chainId)) progress[latestOn(chainId)] = sealedAt;
  const chains = Object.keys(progress).filter((name) => !name.startsWith('#'));
  for (const name of chains.slice(0, -MAX_CHAINS)) {
    if (latestOn(name) in progress) progress[FORGOTTEN] = openedUpTo(progress, name);
    delete progress[name];
    delete progress[latestOn(name)];
  }
  await chatKv().set(chainsKey(place), progress);
}

async function settleCutoff(place: string): Promise<number | undefined> {
  const progress = await readChains(place);
  const settled = progress[CUTOFF];
  if (typeof settled === 'number') return settled;
  // If chains are saved without a `CUTOFF`, nothing was received from this device before the app
  // counted messages by chains. The stored sequence number is then from a later message.
  if (Object.keys(progress).length > 0) return undefined;

  const sequence = await readSequence(place);
  if (sequence === undefined) return undefined;
  await chatKv().set(chainsKey(place), { ...progress, [CUTOFF]: sequence });
  return sequence;
}

// Except for `readPeerSeq`, the following functions ignore errors, so that messages are received
// even if their progress can't be read or saved.

export const loadChainProgress = forPeerDevice(
  (place): Promise<ChainProgress> => readChains(place).catch(() => ({})),
);

/**
 * Saves the number of the next expected message. `sealedAt` is the time at which the newest
 * decrypted message of this chain was encrypted.
 */
export const saveChainProgress = forPeerDevice(
  (place, chainId: string, next: number, sealedAt: number = -1): Promise<void> =>
    writeChain(place, chainId, next, sealedAt).catch(nothing),
);

/**
 * Returns the sequence number up to which messages were received before the app counted them by
 * chains.
 */
export const migrationCutoff = forPeerDevice((place) => settleCutoff(place).catch(nothing));

export const loadPeerSeq = forPeerDevice((place) => readSequence(place).catch(nothing));

/**
 * Returns the highest sequence number of a device's decrypted messages. Unlike `loadPeerSeq`,
 * rejects if it can't be read.
 */
export const readPeerSeq = forPeerDevice(readSequence);

export const savePeerSeq = forPeerDevice(
  async (place, sequence: number): Promise<void> =>
    chatKv().set(sequenceKey(place), sequence).catch(nothing),
);
