import { cutText } from '@/lib/cut-text';
import { type Did, didHex } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { createSnapshot } from '@/lib/snapshot';
import type { ConvPref } from './conv-prefs/conv-pref-requests';
import { groupSessionId } from './conv-prefs/conv-session-id';
import type { createGroupDescriptionRemote } from './create-group-description-remote';

/** The maximum length of a note, in UTF-16 code units. */
export const GROUP_NOTE_MAX = 200;

interface GroupNotesPorts {
  secureGet(key: string): Promise<string | null>;
  secureSet(key: string, text: string): Promise<void>;
  secureRemove(key: string): Promise<void>;
  remote: ReturnType<typeof createGroupDescriptionRemote>;
}

interface SavedNote {
  text: string;
  /**
   * The version of the store's record with which this note was last synchronised. 0 if it never
   * was.
   */
  version: number;
  /** Whether the user's note about the group must still be sent to the store. */
  pending: boolean;
}

interface Note {
  owner: Did;
  groupId: string;
  /** The user's note about the group, as stored on this device. Undefined until it was read. */
  saved?: SavedNote;
  shown?: string;
  syncing?: Promise<void>;
  hasFailed?: boolean;
  /** Whether a call of `setGroupNote` in the mode "confirmed" is still saving the note. */
  isBusy?: boolean;
  inTurn: ReturnType<typeof createQueue>;
}

/** The user's private notes about groups. Only the user's own devices can read them. */
export function createGroupNotes({ secureGet, secureSet, secureRemove, remote }: GroupNotesPorts) {
  const notes = new Map<string, Note>();
  const changes = createSnapshot(0);
  /**
   * Counts how often all of the user's notes about groups were dropped from memory, which stops
   * `resumePendingGroupNotes`.
   */
  let generation = 0;

  const changed = () => changes.set(changes.get() + 1);
  const isCurrent = (note: Note): boolean => notes.get(note.groupId) === note;

  function noteOf(owner: Did, groupId: string): Note {
    const known = notes.get(groupId);
    if (known && didHex(known.owner) === didHex(owner)) return known;
    const note: Note = { owner, groupId, inTurn: createQueue() };
    notes.set(groupId, note);
    return note;
  }

  function show(note: Note, text: string): void {
    if (!isCurrent(note) || note.shown === text) return;
    note.shown = text;
    changed();
  }

  /**
   * Runs the task after earlier ones for this note about a group, unless the note has been deleted
   * or the user has signed out by then.
   */
  const enqueue = (note: Note, task: () => Promise<void>): Promise<void> =>
    note.inTurn(async () => {
      if (isCurrent(note)) await task();
    });

  async function load(note: Note): Promise<SavedNote> {
    note.saved ??= savedFrom(await secureGet(`${keyOf(note)}.sync`)) ?? {
      // Earlier versions of the app stored only the text of a note, and didn't share it with other
      // devices.
      text: (await secureGet(keyOf(note))) ?? '',
      version: 0,
      pending: false,
    };
    return note.saved;
  }

  async function save(note: Note, saved: SavedNote): Promise<void> {
    await secureSet(`${keyOf(note)}.sync`, JSON.stringify(saved));
    note.saved = saved;
    show(note, saved.text);
  }

  async function syncNow(note: Note, given?: ConvPref): Promise<void> {
    const { owner, groupId } = note;
    const { text, version, pending } = await load(note);
    const sessionId = groupSessionId(groupId);
    const held = given && !pending ? given : await remote.read(owner, sessionId);
    if (!isCurrent(note)) return;

    const isOld = text !== '' && version === 0;
    if (pending || (!held && isOld)) {
      const written = await remote.write(owner, sessionId, text, held, () => isCurrent(note));
      if (isCurrent(note)) await save(note, { text, version: written, pending: false });
    } else if (held && held.version > version && !(isOld && !held.encryptedGroupDescription)) {
      const opened = await remote.open(owner, held);
      if (isCurrent(note))
        await save(note, { text: opened, version: held.version, pending: false });
    }
  }

  /**
   * Synchronises the user's note about a group with the store, or with `given` if the caller has
   * already loaded the store's record. Without `given`, joins a synchronisation that is already
   * running.
   */
  function sync(note: Note, given?: ConvPref): Promise<void> {
    if (!given && note.syncing) return note.syncing;
    const syncing = enqueue(note, () => syncNow(note, given));
    const end = (hasFailed: boolean) => () => {
      note.hasFailed = hasFailed;
      if (note.syncing === syncing) note.syncing = undefined;
    };
    note.syncing = syncing;
    syncing.then(end(false), end(true));
    return syncing;
  }

  function syncInBackground(note: Note): void {
    if (isCurrent(note)) sync(note).catch(logFailure('[group-note] sync pending'));
  }

  return {
    subscribeGroupNotes: changes.subscribe,

    getGroupNote(groupId: string, owner?: Did): string {
      const note = notes.get(groupId);
      const isOthers = owner !== undefined && note && didHex(note.owner) !== didHex(owner);
      return isOthers ? '' : (note?.shown ?? '');
    },

    /** Shows the note from this device first, and then the one from the store. Never rejects. */
    async hydrateGroupNote(owner: Did, groupId: string): Promise<void> {
      const note = noteOf(owner, groupId);
      try {
        if (!note.saved) {
          await enqueue(note, async () => {
            const { text } = await load(note);
            // If the user has already edited the note, the stored text is outdated.
            if (note.shown === undefined) show(note, text);
          });
        }
        syncInBackground(note);
      } catch (error) {
        logFailure('[group-note] local read failed')(error);
      }
    },

    /**
     * Saves the note on this device, and then in the background in the store. With "confirmed",
     * shows the text only after this device has saved it, and rejects if that fails.
     */
    async setGroupNote(
      owner: Did,
      groupId: string,
      text: string,
      mode: 'optimistic' | 'confirmed' = 'optimistic',
    ): Promise<void> {
      const note = noteOf(owner, groupId);
      const next = cutText(text.trim(), GROUP_NOTE_MAX);
      const isConfirmed = mode === 'confirmed';
      if (isConfirmed && note.isBusy) throw new CodedError('ERR_BUSY');
      if (next === (note.shown ?? '')) return;

      if (isConfirmed) note.isBusy = true;
      else show(note, next);
      try {
        await enqueue(note, async () => {
          const { version } = await load(note);
          await save(note, { text: next, version, pending: true });
        });
        syncInBackground(note);
      } catch (error) {
        if (isConfirmed) throw error;
        logFailure('[group-note] local write failed')(error);
      } finally {
        if (isConfirmed) note.isBusy = false;
      }
    },

    /**
     * Deletes the user's note about a group from this device. The store keeps it. Never rejects.
     */
    async clearGroupNote(owner: Did, groupId: string): Promise<void> {
      const note = noteOf(owner, groupId);
      notes.delete(groupId);
      changed();
      try {
        await note.inTurn(async () => {
          await secureRemove(keyOf(note));
          await secureRemove(`${keyOf(note)}.sync`);
        });
      } catch (error) {
        logFailure('[group-note] local cleanup failed')(error);
      }
    },

    /**
     * Synchronises the notes in memory with `prefs`, the store's records, which the user's other
     * devices may have changed.
     */
    async applyGroupNotePrefs(owner: Did, prefs: readonly ConvPref[]): Promise<void> {
      const bySession = new Map(prefs.map((pref) => [pref.sessionAddr, pref]));
      const own = [...notes.values()].filter((note) => didHex(note.owner) === didHex(owner));
      const syncs = own.flatMap((note) => {
        const pref = bySession.get(groupSessionId(note.groupId));
        return pref || note.saved?.pending || note.hasFailed ? [sync(note, pref)] : [];
      });
      await Promise.allSettled(syncs);
    },

    /**
     * Sends the user's notes about these groups to the store, unless that was done before the app
     * was closed.
     */
    async resumePendingGroupNotes(owner: Did, groupIds: readonly string[]): Promise<void> {
      const begun = generation;
      for (const groupId of groupIds) {
        if (notes.has(groupId)) continue;
        const saved = await secureGet(`${keyOf({ owner, groupId })}.sync`).catch(
          logFailure('[group-note] pending edit read failed'),
        );
        if (generation !== begun) return;
        if (savedFrom(saved)?.pending) syncInBackground(noteOf(owner, groupId));
      }
    },

    clearGroupNotesInMemory(): void {
      generation += 1;
      notes.clear();
      changed();
    },
  };
}

const keyOf = ({ owner, groupId }: Pick<Note, 'owner' | 'groupId'>): string =>
  `group-note.${didHex(owner)}.${groupId}`;

/**
 * Parses the stored note that the user wrote about a group. Null if there is none, or if it is
 * damaged.
 */
function savedFrom(stored: string | null | undefined): SavedNote | null {
  try {
    const { text, version, pending } = Object(JSON.parse(stored ?? 'null'));
    const isNote = typeof text === 'string' && Number.isSafeInteger(version);
    return isNote ? { text, version, pending: pending === true } : null;
  } catch {
    return null;
  }
}
