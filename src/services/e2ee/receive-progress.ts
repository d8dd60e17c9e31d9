import { chatKv } from '@/core/message-deps';
import { receivedInteger } from '@/lib/received-values';
import { forPeerDevice } from './session-entries';

const MAX_CHAINS = 8;
const CUTOFF = '#cut';
/** When the last message was sealed that opened on the chains which had to make room. */
const FORGOTTEN = '#forgotten';

/**
 * The next message expected on each of a peer device's chains, the oldest chain first. Names that
 * begin with "#" are no chains.
 */
export type ChainProgress = Record<string, number>;

const chainsKey = (place: string) => `dr.chainn.v1.${place}`;
const sequenceKey = (place: string) => `dr.peerseq.v1.${place}`;

const nothing = () => undefined;

const latestOn = (chainId: string) => `#${chainId}`;

/** Messages of the chain that were sealed up to this time may have opened, whatever its progress says. */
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
  // Former versions kept whatever number a message had.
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
  // Counted from its first message on, so a late one was never taken before.
  if (Object.keys(progress).length > 0) return undefined;

  const sequence = await readSequence(place);
  if (sequence === undefined) return undefined;
  await chatKv().set(chainsKey(place), { ...progress, [CUTOFF]: sequence });
  return sequence;
}

// What is lost here only makes the receiver look at a message again, so a failure stops nobody.

export const loadChainProgress = forPeerDevice(
  (place): Promise<ChainProgress> => readChains(place).catch(() => ({})),
);

/** `sealedAt` is of the latest message that has just opened on the chain, if any has. */
export const saveChainProgress = forPeerDevice(
  (place, chainId: string, next: number, sealedAt: number = -1): Promise<void> =>
    writeChain(place, chainId, next, sealedAt).catch(nothing),
);

/** Up to this sequence number, the peer's messages were taken before its chains were counted. */
export const migrationCutoff = forPeerDevice((place) => settleCutoff(place).catch(nothing));

export const loadPeerSeq = forPeerDevice((place) => readSequence(place).catch(nothing));

/** For callers that must know whether there is none or it couldn't be read. */
export const readPeerSeq = forPeerDevice(readSequence);

export const savePeerSeq = forPeerDevice(
  async (place, sequence: number): Promise<void> =>
    chatKv().set(sequenceKey(place), sequence).catch(nothing),
);
