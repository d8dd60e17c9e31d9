import { equals } from 'uint8arrays/equals';
import type { DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { MAX_SKIP, type RatchetSession } from '@/services/crypto';
import { limitSkipped } from '@/services/crypto/ratchet';
import type * as RatchetStore from '@/services/e2ee/ratchet-store';
import {
  ARCHIVE_TTL_MS,
  pruneArchive,
  type SessionArchive,
  SessionStoreUnavailable,
} from '@/services/e2ee/ratchet-store';
import type { SenderDevice } from './session-choice';

/**
 * The most keys of skipped messages that a session usually keeps. It keeps more only for some time
 * after this device was off for weeks.
 */
const USUAL_KEYS = 2 * MAX_SKIP;

/**
 * Where sessions are stored. Functions that read secrets fail with `SessionStoreUnavailable` while
 * the phone is locked.
 */
export interface SessionStorage
  extends Pick<
    typeof RatchetStore,
    | 'loadSession'
    | 'saveSession'
    | 'readPeerSeq'
    | 'loadArchive'
    | 'saveArchive'
    | 'loadSessionGen'
    | 'bumpSessionGen'
    | 'clearPendingInit'
  > {
  hasPendingInit(peer: DidHex, deviceHex: string): Promise<boolean>;
}

export interface Sender {
  peer: DidHex;
  deviceHex: string;
  /** The stored sessions with the sending device. Null while the phone is locked. */
  device: SenderDevice | null;
}

/** Loads the sessions with a sending device. Null while the phone is locked. */
export async function loadSenderDevice(
  storage: SessionStorage,
  peer: DidHex,
  deviceHex: string,
  now: number,
): Promise<SenderDevice | null> {
  try {
    const [session, stored, gen, owesAnswer, savedSeq] = await Promise.all([
      storage.loadSession(peer, deviceHex),
      storage.loadArchive(peer, deviceHex),
      storage.loadSessionGen(peer, deviceHex),
      storage.hasPendingInit(peer, deviceHex),
      storage.readPeerSeq(peer, deviceHex).then(
        (seq) => seq ?? -1,
        () => null,
      ),
    ]);
    const archive = withoutCopy(stored, session);
    const entries = pruneArchive(archive.entries, now);
    const crowdedSince = session ? shedOldKeys(session, archive, now) : undefined;
    const isChanged = archive !== stored || entries.length !== archive.entries.length;
    const changes: SenderDevice['changes'] = new Set(isChanged ? ['archive'] : []);
    if (crowdedSince !== archive.crowdedSince) changes.add('archive').add('session');
    // The highest number of a decrypted message. `savedSeq` may be too low, because it is saved
    // after the sessions, and the app can end in between.
    const noted = [session, ...entries.map(({ s }) => s)].map((each) => each?.highestSeq ?? -1);
    const highestSeq = savedSeq === null ? null : Math.max(savedSeq, ...noted);
    return {
      session,
      archive: { ...archive, entries, crowdedSince },
      gen,
      highestSeq,
      owesAnswer,
      changes,
    };
  } catch (error) {
    if (error instanceof SessionStoreUnavailable) return null;
    throw error;
  }
}

/**
 * Deletes the oldest keys of skipped messages if there have been too many for so long that no store
 * has these messages any more. Returns since when there have been too many.
 */
function shedOldKeys(
  session: RatchetSession,
  { crowdedSince = Number.POSITIVE_INFINITY }: SessionArchive,
  now: number,
): number | undefined {
  if (now - crowdedSince >= ARCHIVE_TTL_MS) limitSkipped(session, USUAL_KEYS);
  return session.skipped.size > USUAL_KEYS ? Math.min(crowdedSince, now) : undefined;
}

/**
 * Removes a copy of the current session from the archive, which an interrupted save can leave
 * there. The current session may have sent messages since, without a change of its root key. If the
 * copy were used again, two messages would be encrypted with the same keys.
 */
function withoutCopy(archive: SessionArchive, session: RatchetSession | null): SessionArchive {
  const copy = session && archive.entries.find(({ s }) => equals(s.rk, session.rk));
  if (!copy) return archive;
  const { currentId: _, ...rest } = archive;
  return {
    ...rest,
    ...(copy.id && { currentId: copy.id }),
    entries: archive.entries.filter((entry) => entry !== copy),
  };
}

/**
 * Saves the changed sessions, and the archives of earlier ones, in an order that loses no session
 * if the app ends in between. A session that leaves the archive stays there until it is saved as
 * the current one. If the new session answers a handshake, `currentId`, the id of that handshake,
 * is saved only after the session. Otherwise, after an interruption, this device would refuse the
 * handshake while it still used its former session.
 */
export async function saveSenderDevices(
  storage: SessionStorage,
  senders: readonly Sender[],
  now: number,
): Promise<void> {
  const open = senders.flatMap(({ device, ...sender }) => (device ? { ...sender, device } : []));
  for (const { device } of open) {
    const { session, highestSeq } = device;
    if (session && highestSeq !== null) session.highestSeq = highestSeq;
  }
  const changed = (...changes: ('session' | 'archive' | 'generation' | 'handshake')[]) =>
    open.filter(({ device }) => changes.every((change) => device.changes.has(change)));

  await Promise.all(
    changed('archive').map(({ peer, deviceHex, device }) => {
      const { session, archive, gen, changes } = device;
      const { currentId, ...rest } = archive;
      const entries = pruneArchive(archive.entries, now);
      if (changes.has('answer')) return storage.saveArchive(peer, deviceHex, { ...rest, entries });
      const copy = changes.has('generation') && session;
      if (copy) entries.unshift({ ...(currentId && { id: currentId }), gen, at: now, s: copy });
      return storage.saveArchive(peer, deviceHex, { ...archive, entries });
    }),
  );
  await Promise.all(
    changed('session').map(
      ({ peer, deviceHex, device: { session } }) =>
        session && storage.saveSession(peer, deviceHex, session),
    ),
  );
  for (const { peer, deviceHex } of changed('generation')) {
    await storage.bumpSessionGen(peer, deviceHex);
  }
  for (const { peer, deviceHex } of changed('handshake')) {
    await storage
      .clearPendingInit(peer, deviceHex)
      .catch(logFailure('[decrypt] 清除待答握手失败(忽略):'));
  }
  for (const { peer, deviceHex, device } of changed('archive', 'session')) {
    const entries = pruneArchive(device.archive.entries, now);
    await storage.saveArchive(peer, deviceHex, { ...device.archive, entries });
  }
}
