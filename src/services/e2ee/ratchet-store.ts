import { bytesToHex } from '@noble/hashes/utils.js';
import { chatKv, chatSecure } from '@/core/message-deps';
import { logFailure } from '@/lib/errors';
import type { RatchetSession, X3dhInitMessage } from '@/services/crypto';
import { pruneArchive, readArchive, writeArchive } from './session-archive';
import { deserializeSession, serializeSession } from './session-codec';
import {
  asUnavailable,
  forPeerDevice,
  SessionStoreUnavailable,
  unlessLocked,
} from './session-entries';

export * from './receive-progress';
export {
  ARCHIVE_MAX,
  ARCHIVE_TTL_MS,
  loadArchive,
  pruneArchive,
  type SessionArchive,
  saveArchive,
} from './session-archive';
export { deserializeSession, serializeSession } from './session-codec';
export {
  holdSessionsOf,
  isTransientSecureError,
  SessionStoreUnavailable,
  setLocalSessionTag,
} from './session-entries';

// The functions here have no queue of their own. Callers that change a session must hold the
// session lock.

const sessionKey = (place: string) => `dr.session.v1.${place}`;
const handshakeKey = (place: string) => `dr.init.v1.${place}`;
const generationKey = (place: string) => `dr.gen.v1.${place}`;

/** A handshake that the peer hasn't answered, with the ratchet key of the session it started. */
interface StoredHandshake extends X3dhInitMessage {
  sessionDh?: string;
}

const ownRatchetKey = (session: RatchetSession): string => bytesToHex(session.dhs.publicKey);

async function current(place: string): Promise<RatchetSession | null> {
  const text = await chatSecure()
    .get(sessionKey(place))
    .catch(
      unlessLocked(logFailure('[session] 会话条目读不出且不是锁屏(按「没有会话」处理,将重建):')),
    );
  if (!text) return null;
  try {
    return deserializeSession(JSON.parse(text));
  } catch {
    return null;
  }
}

async function save(place: string, session: RatchetSession): Promise<void> {
  try {
    await chatSecure().set(sessionKey(place), JSON.stringify(serializeSession(session)));
  } catch (error) {
    asUnavailable(error);
  }
}

async function clear(place: string): Promise<void> {
  await chatSecure()
    .remove(sessionKey(place))
    .catch(() => {});
  await clearHandshake(place);
  await raiseGeneration(place);
}

async function retire(place: string, at: number): Promise<void> {
  const session = await current(place);
  if (session) {
    const { currentId, entries, ...rest } = await readArchive(place);
    const gen = await generation(place);
    const retired = { ...(currentId && { id: currentId }), gen, at, s: session };
    await writeArchive(place, { ...rest, entries: pruneArchive([retired, ...entries], at) });
  }
  await clear(place);
}

async function generation(place: string): Promise<number> {
  const stored = await chatKv().get(generationKey(place));
  return typeof stored === 'number' && stored >= 0 ? stored : 0;
}

async function raiseGeneration(place: string): Promise<number> {
  const next = (await generation(place)) + 1;
  await chatKv().set(generationKey(place), next);
  return next;
}

async function saveHandshake(
  place: string,
  handshake: X3dhInitMessage,
  session?: RatchetSession,
): Promise<void> {
  const stored: StoredHandshake = {
    ...handshake,
    ...(session && { sessionDh: ownRatchetKey(session) }),
  };
  try {
    await chatSecure().set(handshakeKey(place), JSON.stringify(stored));
  } catch (error) {
    asUnavailable(error);
  }
}

async function handshake(place: string): Promise<X3dhInitMessage | null> {
  try {
    const text = await chatSecure().get(handshakeKey(place));
    if (!text) return null;
    const { sessionDh, ...message }: StoredHandshake = JSON.parse(text);
    if (!sessionDh) return message;
    const session = await current(place);
    return session && ownRatchetKey(session) === sessionDh ? message : null;
  } catch (error) {
    return unlessLocked(logFailure('[session] pending handshake unreadable:'))(error) ?? null;
  }
}

async function clearHandshake(place: string): Promise<void> {
  await chatSecure()
    .remove(handshakeKey(place))
    .catch(() => {});
}

/**
 * Loads the session with a device of a peer. Rejects with `SessionStoreUnavailable` while the phone
 * is locked.
 */
export const loadSession = forPeerDevice(current);
export const saveSession = forPeerDevice(save);

/** Like `loadSession`, but returns "unavailable" instead of throwing while the phone is locked. */
export const readSession = forPeerDevice(async (place) => {
  try {
    const session = await current(place);
    return { state: session ? 'have' : 'none', session } as const;
  } catch (error) {
    if (!(error instanceof SessionStoreUnavailable)) throw error;
    return { state: 'unavailable', session: null } as const;
  }
});

/** Deletes the session without archiving it. */
export const clearSession = forPeerDevice(clear);

/** Moves the session into the archive, where it can still decrypt late messages. */
export const retireSession = forPeerDevice(retire);

/**
 * A number that grows each time a session with the peer's device is dropped. Messages that couldn't
 * be decrypted are stored with it, because they can only be read with their own session.
 */
export const loadSessionGen = forPeerDevice(generation);
export const bumpSessionGen = forPeerDevice(raiseGeneration);

/** Saves the handshake, which is attached to every message until the peer answers. */
export const savePendingInit = forPeerDevice(saveHandshake);
/**
 * Loads the handshake that the peer hasn't answered yet. Null if it belongs to a session that was
 * replaced.
 */
export const loadPendingInit = forPeerDevice(handshake);
export const clearPendingInit = forPeerDevice(clearHandshake);
