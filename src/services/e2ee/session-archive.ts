import { chatSecure } from '@/core/message-deps';
import type { RatchetSession } from '@/services/crypto';
import { deserializeSession, type StoredSession, serializeSession } from './session-codec';
import { asUnavailable, forPeerDevice, unlessLocked } from './session-entries';

export const ARCHIVE_MAX = 4;
export const ARCHIVE_TTL_MS = 14 * 24 * 60 * 60_000;

/**
 * Sessions with one device of a peer that aren't the current one, but may still be needed to
 * decrypt messages.
 */
export interface SessionArchive {
  /** The id of the peer's handshake that started the session. Missing if this device did. */
  currentId?: string;
  /**
   * Replaced sessions, and ones that the peer began but that never became the current one. The
   * newest come first.
   */
  entries: ArchiveEntry<RatchetSession>[];
  answered?: AnsweredHandshake[];
  /** Since when the current session has stored unusually many keys of skipped messages. */
  crowdedSince?: number;
}

/**
 * A handshake that this device has answered. It is remembered long after its session has ended.
 * Otherwise a repeat of the handshake could start a session again, because this device keeps the
 * keys for answering it.
 */
interface AnsweredHandshake {
  id: string;
  at: number;
}

interface ArchiveEntry<Session> {
  id?: string;
  /**
   * How many sessions with the peer's device were dropped before this session: see
   * `loadSessionGen`.
   */
  gen: number;
  at: number;
  s: Session;
}

interface StoredArchive extends Omit<SessionArchive, 'entries'> {
  entries?: ArchiveEntry<StoredSession>[];
}

const keyOf = (place: string) => `dr.sessarch.v1.${place}`;

export const pruneArchive = (
  entries: SessionArchive['entries'],
  now: number,
): SessionArchive['entries'] =>
  entries.filter(({ at }) => now - at < ARCHIVE_TTL_MS).slice(0, ARCHIVE_MAX);

export async function readArchive(place: string): Promise<SessionArchive> {
  try {
    const text = await chatSecure().get(keyOf(place));
    return text ? parseArchive(text) : { entries: [] };
  } catch (error) {
    return unlessLocked(() => ({ entries: [] }))(error);
  }
}

function parseArchive(text: string): SessionArchive {
  const { entries = [], ...rest }: StoredArchive = JSON.parse(text);
  return {
    ...rest,
    entries: entries.map(({ id, gen, at, s }) => ({
      ...(id && { id }),
      gen,
      at,
      s: deserializeSession(s),
    })),
  };
}

export async function writeArchive(
  place: string,
  { entries, ...rest }: SessionArchive,
): Promise<void> {
  try {
    const isEmpty = entries.length === 0 && !Object.values(rest).some(Boolean);
    if (isEmpty) return await chatSecure().remove(keyOf(place));
    const stored: StoredArchive = {
      ...rest,
      entries: entries.map(({ id, gen, at, s }) => ({ id, gen, at, s: serializeSession(s) })),
    };
    await chatSecure().set(keyOf(place), JSON.stringify(stored));
  } catch (error) {
    asUnavailable(error);
  }
}

export const loadArchive = forPeerDevice(readArchive);
export const saveArchive = forPeerDevice(writeArchive);
