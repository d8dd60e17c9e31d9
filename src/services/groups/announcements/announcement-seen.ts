import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { primitives } from '@/platform/primitives';
import type { AnnouncementState } from '@/services/groups/requests/group-types';
import type { SecretStore } from '@/services/groups/secret-store';

/**
 * `digest` stands for the announcement's present text, `seenDigest` for the one that the user has
 * read last. Each is empty if there is no such text. `revision` grows whenever the text changes.
 * Earlier versions of the app stored a number: the version of the group record up to which
 * everything was read. If nothing is stored, the record is 0.
 */
type SeenRecord = number | { digest: string; revision: number; seenDigest: string };

interface Mark {
  /** Undefined until the record was read from this device's storage. */
  record?: SeenRecord;
  loading?: Promise<void>;
}

/**
 * Remembers which announcements were read on this device. Each `key` stands for one group of one
 * identity. An unread announcement has a banner, whose id is made of the revision and the text.
 * Closing the banner counts as reading.
 */
export function createAnnouncementSeen(store: SecretStore) {
  const marks = new Map<string, Mark>();
  const inTurn = createKeyedQueue();

  const persist = (key: string, work: () => Promise<void>): Promise<void> =>
    inTurn(key, work).catch(logFailure('[announce] seen persistence failed'));

  function save(key: string, mark: Mark, record: SeenRecord): Promise<void> {
    mark.record = record;
    return persist(key, () => store.set(key, JSON.stringify(record)));
  }

  /**
   * Compares an announcement with what the user has read, so that a new text gets a banner.
   * Resolves once a change is stored.
   */
  async function observeAnnouncement(key: string, state: AnnouncementState): Promise<void> {
    const mark = marks.get(key);
    if (mark?.record === undefined) return;
    const next = recordAfter(mark.record, key, state);
    if (next !== mark.record) await save(key, mark, next);
  }

  async function load(
    key: string,
    mark: Mark,
    shown: () => AnnouncementState | undefined,
    changed: () => void,
  ): Promise<void> {
    const text = await inTurn(key, () => store.get(key));
    if (marks.get(key) !== mark) return;

    mark.record = decodeRecord(text);
    const state = shown();
    const saving = state && observeAnnouncement(key, state);
    changed();
    await saving;
  }

  return {
    observeAnnouncement,

    bannerIdOf: (key: string): string | null => bannerOf(marks.get(key)?.record),

    /**
     * Reads which announcement the user has read, and compares it with the present one, which
     * `shown` returns. Never fails.
     */
    async loadSeen(
      key: string,
      shown: () => AnnouncementState | undefined,
      changed: () => void,
    ): Promise<void> {
      const mark = marks.get(key) ?? {};
      marks.set(key, mark);
      if (mark.record !== undefined) return;
      mark.loading ??= load(key, mark, shown, changed)
        .catch(logFailure('[announce] seen load failed'))
        .finally(() => {
          mark.loading = undefined;
        });
      await mark.loading;
    },

    /**
     * Marks this banner's announcement as read. Returns null if the banner was replaced or closed
     * meanwhile. Otherwise resolves once the change is stored.
     */
    markSeen(key: string, bannerId: string): Promise<void> | null {
      const mark = marks.get(key);
      const record = mark?.record;
      if (!mark || typeof record !== 'object' || bannerOf(record) !== bannerId) return null;
      return save(key, mark, { ...record, seenDigest: record.digest });
    },

    clearSeen(key: string): Promise<void> {
      marks.delete(key);
      return persist(key, () => store.remove(key));
    },

    /** Forgets in memory which announcements were read. The stored records stay. */
    forgetSeen: (): void => marks.clear(),
  };
}

function bannerOf(record: SeenRecord | undefined): string | null {
  if (typeof record !== 'object' || !record.digest || record.digest === record.seenDigest) {
    return null;
  }
  return `${record.revision}.${record.digest}`;
}

function recordAfter(record: SeenRecord, key: string, state: AnnouncementState): SeenRecord {
  const { hasEnc, plain, metaVersion } = state;
  // An announcement that can't be decrypted may be the one that the user has read, so it doesn't
  // count as new.
  if (hasEnc && !plain) return record;

  const digest = plain?.text ? digestOf(key, plain.text) : '';
  if (typeof record === 'object') {
    return digest === record.digest ? record : { ...record, digest, revision: record.revision + 1 };
  }
  if (metaVersion < record || (record === 0 && !digest)) return record;
  const wasSeen = record > 0 && metaVersion === record;
  return { digest, revision: 1, seenDigest: wasSeen ? digest : '' };
}

/**
 * The digest includes `key`, which names the group, so that equal texts in two groups have
 * different digests.
 */
const digestOf = (key: string, text: string): string =>
  bytesToHex(primitives.sha256(utf8ToBytes(JSON.stringify([key, text]))));

function decodeRecord(text: string | null): SeenRecord {
  const record = text === null ? 0 : recordFrom(text);
  if (record === undefined) console.warn('[announce] invalid device-local seen record');
  return record ?? 0;
}

function recordFrom(text: string): SeenRecord | undefined {
  try {
    const value: unknown = JSON.parse(text);
    if (typeof value === 'number') return isWhole(value, 0) ? value : undefined;
    const { digest, revision, seenDigest } = Object(value);
    const isRecord = isDigest(digest) && isWhole(revision, 1) && isDigest(seenDigest);
    return isRecord ? { digest, revision, seenDigest } : undefined;
  } catch {
    return undefined;
  }
}

const isWhole = (value: unknown, least: number): boolean =>
  Number.isSafeInteger(value) && (value as number) >= least;

const isDigest = (value: unknown): boolean =>
  typeof value === 'string' && /^([0-9a-f]{64})?$/.test(value);
