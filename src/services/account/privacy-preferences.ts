import type { Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { NOBODY } from '@/lib/received-values';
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
  /** Tells the user's other devices that the settings have changed. */
  notifyAccountPrefs(owner: Did): Promise<unknown>;
}

interface Held {
  owner: Did;
  /** The settings that the server has. */
  prefs: PrivacyPrefs;
  /** While this is false, `prefs` contains the defaults. */
  isLoaded: boolean;
  /** Changes by the user that the store hasn't confirmed yet. */
  changes: readonly Change[];
}

/** Who may contact the identity, and what others can see about it. */
export function createPrivacyPreferences(ports: PrivacyPorts) {
  const { getPrivacyPrefs, putPrivacyPrefs } = ports;
  const held = createSnapshot<Held>(nothingOf(NOBODY));
  const shown = createSnapshot(DEFAULT_PRIVACY_PREFS);
  const inTurn = createKeyedQueue();
  /** The identity whose settings were requested last. */
  let wanted: Did = NOBODY;
  let loading: Promise<void> | null = null;
  /**
   * Whether the settings must be loaded again, because another device may have changed them, or a
   * change couldn't be saved.
   */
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

  /**
   * Loads the identity's settings. If another identity's are requested meanwhile, it loads those
   * too before it resolves. Never rejects.
   */
  function hydratePrivacyPrefs(did: Did): Promise<void> {
    wanted = did;
    // The settings of the former identity must not stay visible while the new ones are loading.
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
    // Tells listeners that loading has finished, because `privacyPrefsSettledFor` depends on it.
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
      // The store has accepted all privacy settings together, so they are known now, even if
      // loading them has failed before.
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

    /**
     * Loads the settings again, because another device may have changed them. Until then, the known
     * ones stay valid. Rejects if that fails.
     */
    async refreshPrivacyPrefs(did: Did): Promise<void> {
      // A request that is already running may return the settings from before another device
      // changed them, so a new request follows.
      await loading;
      if (held.get().owner !== did) return;
      isOutdated = true;
      const { prefs } = held.get();
      await hydratePrivacyPrefs(did);
      if (held.get().prefs === prefs) {
        throw new CodedError('ERR_NETWORK', 'privacy settings not loaded');
      }
    },

    subscribePrivacyPrefs: shown.subscribe,
    getPrivacyPrefsSnapshot: shown.get,
    privacyPrefsLoaded: (): boolean => held.get().isLoaded,

    privacyPrefsLoadedFor(did: Did): boolean {
      const { owner, isLoaded } = held.get();
      return isLoaded && owner === did;
    },

    /** Whether the identity's settings are loaded, and aren't being loaded again. */
    privacyPrefsSettledFor(did: Did): boolean {
      const { owner, isLoaded } = held.get();
      return isLoaded && owner === did && loading === null;
    },

    /** Returns the defaults if the settings of this identity aren't loaded. */
    privacyPrefsOf: (did: Did): PrivacyPrefs =>
      held.get().owner === did ? shown.get() : DEFAULT_PRIVACY_PREFS,

    /**
     * Changes some of the settings. The change is shown at once. Resolves to false if it was undone
     * because the server hasn't saved it.
     */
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
