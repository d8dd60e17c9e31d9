import type { Did, DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { createSnapshot } from '@/lib/snapshot';
import type { watchReturn } from '@/services/runtime/watch-return';
import type { AccountDb } from '@/state/db/create-account-db';
import type * as rows from './avatar-display-dao';
import type { AvatarDisplay, AvatarTarget } from './avatar-display-dao';
import type * as files from './avatar-files';
import { avatarId } from './avatar-places';
import { type AvatarRef, isAvatarKey, receivedAvatar } from './avatar-ref';

type Files = Pick<
  typeof files,
  | 'avatarFileUri'
  | 'cancelAvatarDownloads'
  | 'prepareAvatarFile'
  | 'pruneAvatarFiles'
  | 'removeAvatarFile'
  | 'removeFalseAvatar'
>;

interface AvatarDisplayCachePorts extends Files {
  rows: typeof rows;
  watchReturn: typeof watchReturn;
}

/** A person or group whose picture is on the screen, possibly in several places. */
interface Watched {
  target: AvatarTarget;
  /**
   * The picture that was requested last. It will be shown wherever this person or group is on the
   * screen.
   */
  wanted: AvatarRef;
  places: Set<{ ref: AvatarRef }>;
}

/** State that belongs to one identity, and is dropped when another one signs in. */
interface Context {
  account: DidHex;
  db: AccountDb;
  isReady: boolean;
  displayed: Map<string, AvatarDisplay>;
  watched: Map<string, Watched>;
  updating: Set<string>;
  endWakeup?: () => void;
}

/**
 * Remembers the last picture shown for each person and group, so that it appears at once after a
 * restart. A new picture replaces the old one only when its file is ready.
 */
export function createAvatarDisplayCache({ rows, watchReturn, ...files }: AvatarDisplayCachePorts) {
  const changes = createSnapshot(0);
  let context: Context | null = null;

  // Runs one task at a time for each file, so that a file can't be deleted while it is being used.
  const fileInTurn = createKeyedQueue();
  const fileWork = new Map<Promise<unknown>, DidHex>();

  const changed = () => changes.set(changes.get() + 1);

  function withFile<T>(account: DidHex, ref: AvatarRef, task: () => Promise<T>): Promise<T> {
    const work = fileInTurn(`${account}:${ref}`, task);
    const end = () => void fileWork.delete(work);
    fileWork.set(work, account);
    work.then(end, end);
    return work;
  }

  async function fileWorkOf(account: DidHex): Promise<void> {
    const own = [...fileWork].filter(([, owner]) => owner === account);
    await Promise.allSettled(own.map(([work]) => work));
  }

  function reset(): void {
    if (context) files.cancelAvatarDownloads(context.account);
    context?.endWakeup?.();
    context = null;
    changed();
  }

  async function restore({ account, db, displayed }: Context, isCurrent: () => boolean) {
    const stored = await rows.loadAvatarDisplays(db);
    if (!isCurrent()) return;
    const own = stored.find(({ kind, id }) => kind === 'user' && id === account);
    const unchecked = logFailure('[avatar-display] own picture not checked', {});
    if (own) await files.removeFalseAvatar(account, own.ref).catch(unchecked);
    if (!isCurrent()) return;
    const refs = stored.map(({ ref }) => ref);
    const here = new Set(files.pruneAvatarFiles(account, refs, isCurrent));
    for (const row of stored) {
      // The stored address may belong to an earlier installation of the app, so it is determined
      // again.
      const file = here.has(row.ref) ? files.avatarFileUri(account, row.ref) : null;
      const uri = isAvatarKey(row.ref) ? file : receivedAvatar(row.ref);
      if (uri) displayed.set(keyOf(row), { ...row, uri });
    }
  }

  function updateAll(own: Context): void {
    for (const entry of own.watched.values()) if (entry.places.size > 0) requestUpdate(own, entry);
  }

  function requestUpdate(own: Context, entry: Watched): void {
    const { target, wanted } = entry;
    const key = keyOf(target);
    const canBeKept = receivedAvatar(wanted) !== undefined;
    const isShown = own.displayed.get(key)?.ref === wanted;
    if (!own.isReady || !canBeKept || isShown || own.updating.has(key)) return;

    own.updating.add(key);
    void update(own, entry, wanted).then(() => {
      own.updating.delete(key);
      if (context !== own || own.watched.get(key) !== entry) return;
      if (entry.places.size === 0) own.watched.delete(key);
      else if (entry.wanted !== wanted) requestUpdate(own, entry);
    });
  }

  async function update(own: Context, entry: Watched, ref: AvatarRef): Promise<void> {
    const { account, displayed } = own;
    const { target } = entry;
    const isValid = () => context === own && entry.wanted === ref;

    const show = async (): Promise<AvatarDisplay | undefined> => {
      if (!isValid()) return;
      const uri = isAvatarKey(ref) ? await files.prepareAvatarFile(account, ref) : ref;
      const row = { ...target, ref, uri };
      if (!isValid() || !(await rows.saveAvatarDisplay(own.db, row, isValid)) || !isValid()) return;
      const replaced = displayed.get(keyOf(target));
      displayed.set(keyOf(target), row);
      changed();
      return replaced;
    };
    try {
      const replaced = await withFile(account, ref, show);
      if (replaced && replaced.ref !== ref) await removeIfUnused(own, replaced.ref);
    } catch (error) {
      logFailure('[avatar-display] keep previous avatar', { ...target, ref })(error);
    }
    await removeIfUnused(own, ref).catch(logFailure('[avatar-display] unused cleanup failed', {}));
  }

  async function removeIfUnused(own: Context, ref: AvatarRef): Promise<void> {
    const isUnused = () =>
      context === own &&
      ![...own.displayed.values()].some((row) => row.ref === ref) &&
      ![...own.watched.values()].some(({ places }) =>
        [...places].some((place) => place.ref === ref),
      );
    if (!isAvatarKey(ref) || !isUnused()) return;

    await withFile(own.account, ref, async () => {
      if (!isUnused() || (await rows.avatarDisplayUsesRef(own.db, ref)) || !isUnused()) return;
      files.removeAvatarFile(own.account, ref);
    });
  }

  return {
    subscribe: changes.subscribe,

    /**
     * Returns an object that is different for each signed-in identity, or null if nobody is signed
     * in. With the object of a former identity, `watch` does nothing.
     */
    contextToken: (): object | null => context,
    displayedRef: (key: string): AvatarRef | null => context?.displayed.get(key)?.ref ?? null,
    displayedUri: (key: string): string | null => context?.displayed.get(key)?.uri ?? null,

    resetAvatarDisplayCache: reset,

    /** Resolves when the pictures from the last run of the app are loaded. Never rejects. */
    async loadAvatarDisplayCache(did: Did, db: AccountDb): Promise<void> {
      reset();
      const account = avatarId(did);
      if (!account) return;
      const own: Context = {
        ...{ account, db, isReady: false, updating: new Set() },
        ...{ displayed: new Map(), watched: new Map() },
      };
      const isCurrent = () => context === own;
      context = own;

      await fileWorkOf(account);
      if (!isCurrent()) return;
      await restore(own, isCurrent).catch(
        logFailure('[avatar-display] local restore failed', { account }),
      );
      if (!isCurrent()) return;
      own.isReady = true;
      try {
        own.endWakeup = watchReturn(() => updateAll(own));
      } catch (error) {
        logFailure('[avatar-display] wakeup unavailable', {})(error);
      }
      changed();
      updateAll(own);
    },

    /** Shows the picture when it is ready. Call the returned function when it leaves the screen. */
    watch(target: AvatarTarget, ref: AvatarRef, token: object): (() => void) | undefined {
      const own = context;
      if (!own || token !== own || !avatarId(target.id) || !ref) return undefined;
      const key = keyOf(target);
      const entry = own.watched.get(key) ?? { target, wanted: ref, places: new Set() };
      const place = { ref };
      own.watched.set(key, entry);
      entry.places.add(place);
      entry.wanted = ref;
      requestUpdate(own, entry);

      return () => {
        entry.places.delete(place);
        const isOver = entry.places.size === 0 && !own.updating.has(key);
        if (isOver && own.watched.get(key) === entry) own.watched.delete(key);
        removeIfUnused(own, ref).catch(logFailure('[avatar-display] cleanup failed', {}));
      };
    },
  };
}

export const keyOf = ({ kind, id }: AvatarTarget): string => `${kind}:${id}`;
