import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { createSnapshot } from '@/lib/snapshot';
import {
  DEFAULT_PRIVACY_PREFS,
  type getPrivacyPrefs,
  type PrivacyPrefs,
  type putPrivacyPrefs,
} from './privacy-requests';

type Change = Partial<Omit<PrivacyPrefs, 'version'>>;

interface PrivacyPorts {
  getPrivacyPrefs: typeof getPrivacyPrefs;
  putPrivacyPrefs: typeof putPrivacyPrefs;
  /** Tells the other own devices of a change. */
  notifyAccountPrefs(owner: Did): Promise<unknown>;
}

interface Held {
  owner: Did;
  /** What the store has. */
  prefs: PrivacyPrefs;
  /** Until then the defaults hold. */
  isLoaded: boolean;
  /** What was changed here and is on its way. */
  changes: readonly Change[];
}

/** Who may reach the identity, and what it tells of itself. */
export function createPrivacyPreferences(ports: PrivacyPorts) {
  const { getPrivacyPrefs, putPrivacyPrefs } = ports;
  const held = createSnapshot<Held>(nothingOf(''));
  const shown = createSnapshot(DEFAULT_PRIVACY_PREFS);
  const inTurn = createKeyedQueue();
  /** Whose were asked for last. */
  let wanted: Did = '';
  let loading: Promise<void> | null = null;
  /** Another device has changed them, or may have: the store refused a change. */
  let isOutdated = false;

  function set(part: Partial<Held>): void {
    const next = { ...held.get(), ...part };
    held.set(next);
    shown.set(next.changes.reduce(withChange, next.prefs));
  }

  async function load(did: Did): Promise<void> {
    const { prefs, found } = await inTurn(did, () => getPrivacyPrefs(did));
    if (wanted !== did) return;
    isOutdated = false;
    set({ prefs, isLoaded: true });
    if (found) return;
    await inTurn(did, () => putPrivacyPrefs(prefs, did)).catch(
      logFailure('[privacy-prefs] 首登补写默认失败(下次重试):'),
    );
  }

  /** Loads what was asked for last, even when that changes meanwhile. Never fails. */
  function hydratePrivacyPrefs(did: Did): Promise<void> {
    wanted = did;
    // At once, even if the record of another identity is still on its way.
    if (held.get().owner !== did) set(nothingOf(did));
    if (held.get().isLoaded && !isOutdated) return Promise.resolve();
    loading ??= loadWanted();
    return loading;
  }

  async function loadWanted(): Promise<void> {
    for (let asked: Did | null = null; asked !== wanted; ) {
      asked = wanted;
      const { owner, isLoaded } = held.get();
      if (owner === asked && isLoaded && !isOutdated) break;
      await load(asked).catch(logFailure('[privacy-prefs] 拉取失败(暂用默认):'));
    }
    loading = null;
    // Whoever waits for the end of it hears of that, too.
    set({});
  }

  async function write(owner: Did, change: Change): Promise<boolean> {
    const isCurrent = () => held.get().owner === owner;
    const withoutChange = () => held.get().changes.filter((other) => other !== change);
    if (!isCurrent()) return false;
    const next = withChange(held.get().prefs, change);
    try {
      const { version } = await putPrivacyPrefs(next, owner);
      ports.notifyAccountPrefs(owner).catch(logFailure('[privacy-prefs] 通知其他设备失败:'));
      // The store took the whole record, so it is known now, even if it couldn't be loaded before.
      if (isCurrent()) {
        set({ prefs: { ...next, version }, isLoaded: true, changes: withoutChange() });
      }
      return true;
    } catch (error) {
      logFailure('[privacy-prefs] 写入失败(回滚):')(error);
      if (!isCurrent()) return false;
      set({ changes: withoutChange() });
      isOutdated = true;
      if (wanted === owner) void hydratePrivacyPrefs(owner);
      return false;
    }
  }

  return {
    hydratePrivacyPrefs,

    /** Another own device may have changed them. Until the answer, those that are here hold. */
    async refreshPrivacyPrefs(did: Did): Promise<void> {
      // What is on its way may be from before the change.
      await loading;
      if (held.get().owner !== did) return;
      isOutdated = true;
      await hydratePrivacyPrefs(did);
    },

    subscribePrivacyPrefs: shown.subscribe,
    getPrivacyPrefsSnapshot: shown.get,
    privacyPrefsLoaded: (): boolean => held.get().isLoaded,

    privacyPrefsLoadedFor(did: Did): boolean {
      const { owner, isLoaded } = held.get();
      return isLoaded && owner === did;
    },

    /** False also while it is asked whether another own device has changed them. */
    privacyPrefsSettledFor(did: Did): boolean {
      const { owner, isLoaded } = held.get();
      return isLoaded && owner === did && loading === null;
    },

    /** Another identity may have signed in since they were loaded. The defaults until its own are here. */
    privacyPrefsOf: (did: Did): PrivacyPrefs =>
      held.get().owner === did ? shown.get() : DEFAULT_PRIVACY_PREFS,

    /** Takes effect at once. False: the store refused, and all is as before. */
    updatePrivacyPrefs(change: Change): Promise<boolean> {
      const { owner, changes } = held.get();
      set({ changes: [...changes, change] });
      return inTurn(owner, () => write(owner, change));
    },
  };
}

const withChange = (prefs: PrivacyPrefs, change: Change): PrivacyPrefs => ({
  ...prefs,
  ...change,
  version: prefs.version + 1,
});

const nothingOf = (owner: Did): Held => ({
  owner,
  prefs: DEFAULT_PRIVACY_PREFS,
  isLoaded: false,
  changes: [],
});
