import { bodyOf, type Did } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import { whileCurrent } from '@/lib/while-current';
import type * as Settings from '@/services/account/account-settings';
import {
  blobWithPrefs,
  DEFAULT_NOTIFY_PREFS,
  type NotifyPrefs,
  prefsFromBlob,
} from './notify-rules';

type Categories = NotifyPrefs['categories'];

/**
 * A change of the settings. It contains only the changed values, also within the categories, so
 * that changes from other devices aren't overwritten.
 */
export type NotifyPatch = Partial<Omit<NotifyPrefs, 'version' | 'categories'>> & {
  categories?: Partial<Categories>;
};

interface NotifyPrefsPorts {
  settings: Pick<typeof Settings, 'readAccountSettings' | 'updateAccountSettings'>;
  identity: { currentIdentity(): Did | null; currentIdentityGeneration(): number };
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  /** Tells the identity's other devices that the settings have changed. */
  notifyAccountPrefs(owner: Did): Promise<unknown>;
  /**
   * Tells the app's native side that the settings have been loaded or changed. `isOwnChange`: the
   * user has changed them on this device.
   */
  tellPhone(isOwnChange: boolean): Promise<void>;
}

/**
 * The notification settings of the current identity. Its devices share them in the encrypted
 * account settings. This device also keeps a copy for each identity, to decide about pushes.
 *
 *   hydrate shows:   defaults ──> local copy ──> account settings
 *   update changes:  screen and local copy at once ──> account settings
 *
 * If the store can't be reached, a change is sent with the next one, or when the settings are loaded
 * again. A device without the key of the account settings only changes their unencrypted fields. It
 * keeps the rest of the change until it has the key.
 */
export function createNotifyPrefs({ settings, identity, ...ports }: NotifyPrefsPorts) {
  const view = createSnapshot({ prefs: DEFAULT_NOTIFY_PREFS, isLoaded: false });
  let held: { did: Did; generation: number } | null = null;
  let hydration: Promise<void> | null = null;
  /** Changes that aren't in the account settings yet. */
  let owed: NotifyPatch = {};
  /**
   * Increases when the settings are changed or first loaded, so that outdated answers can be
   * recognised.
   */
  let run = 0;

  const isHeld = (did: Did): boolean => held !== null && bodyOf(held.did) === bodyOf(did);
  const isActive = (own = held): boolean =>
    own !== null &&
    own === held &&
    own.generation === identity.currentIdentityGeneration() &&
    bodyOf(own.did) === bodyOf(identity.currentIdentity() ?? '');

  const show = (prefs: NotifyPrefs, isLoaded = view.get().isLoaded) =>
    view.set({ prefs, isLoaded });

  const tellPhone = (isOwnChange: boolean): void =>
    void ports.tellPhone(isOwnChange).catch(logFailure('[notify-prefs] native flags sync failed'));

  /**
   * Reads this device's copy of the settings. `unsent` holds changes that may not have reached the
   * account settings. A damaged copy counts as missing. Other errors are thrown, so that these
   * changes aren't overwritten.
   */
  async function readCopy(
    did: Did,
  ): Promise<{ prefs: NotifyPrefs; unsent?: NotifyPatch; isStored: boolean }> {
    const stored = await ports.kvGet(copyKey(did)).catch(nothingIfDamaged);
    const { unsent, ...copy } = Object(stored);
    return { prefs: merge(DEFAULT_NOTIFY_PREFS, copy), unsent, isStored: Boolean(stored) };
  }

  const writeCopy = async (did: Did, prefs: NotifyPrefs, unsent?: NotifyPatch): Promise<void> =>
    ports
      .kvSet(copyKey(did), { ...prefs, unsent })
      .catch(logFailure('[notify-prefs] cache write failed', { did }));

  async function hydrate(did: Did): Promise<void> {
    // The load ends early if this number changes. Both parts only increase, so their sum changes
    // whenever one of them does.
    const moves = () => run + identity.currentIdentityGeneration();
    await whileCurrent(moves, async (step) => {
      const { prefs: copy, unsent } = await step(readCopy(did));
      if (!isActive()) return;
      if (!view.get().isLoaded) {
        owed = unsent ?? {};
        show(copy);
      }
      const state = await step(settings.readAccountSettings(did));
      const shown = merge(prefsFrom(state, copy), unsent);
      await step(writeCopy(did, shown, unsent));
      show(shown, true);
      tellPhone(false);
      const hasPlain = Object.values(split(unsent).plain).some((value) => value !== undefined);
      if (unsent && (state.canEncrypt || hasPlain)) void update(unsent);
    });
  }

  /**
   * Changes the settings at once. If the account settings can't be written, this device keeps the
   * change and sends it later.
   */
  async function update(patch: NotifyPatch): Promise<void> {
    const own = held;
    run += 1;
    const ownRun = run;
    owed = { ...owed, ...patch, categories: { ...owed.categories, ...patch.categories } };
    const changes = owed;
    const next = merge(view.get().prefs, patch);
    show(next);
    if (!own) return;
    const { did } = own;
    await writeCopy(did, next, changes);
    if (isActive(own)) tellPhone(true);

    const write = (state: Settings.SettingsState) => {
      const merged = merge(prefsFrom(state, next), changes);
      const blob = state.canEncrypt && { blob: blobWithPrefs(state.blob, merged) };
      return { plaintext: split(merged).plain, ...blob };
    };
    try {
      const written = await settings.updateAccountSettings(did, write, () => isActive(own));
      ports.notifyAccountPrefs(did).catch(logFailure('[notify-prefs] other devices not told:'));
      if (!isActive(own) || run !== ownRun) return;
      // What the store has now must not be sent again later: it would undo what the user changes on
      // another device in the meantime.
      owed = written.canEncrypt ? {} : split(changes).encrypted;
      const prefs = merge(prefsFrom(written, next), owed);
      await writeCopy(did, prefs, written.canEncrypt ? undefined : owed);
      if (isActive(own) && run === ownRun) show(prefs, true);
    } catch (error) {
      logFailure('[notify-prefs] write failed; local preferences retained', { did })(error);
    }
  }

  function hydrateNow(did: Did): Promise<void> {
    const warn = logFailure('[notify-prefs] hydrate failed; retaining local snapshot', { did });
    const running = hydrate(did)
      .catch(warn)
      .finally(() => {
        if (hydration === running) hydration = null;
      });
    hydration = running;
    return running;
  }

  /** Loads the settings unless they are already loaded. */
  function hydrateNotifyPrefs(did: Did): Promise<void> {
    const generation = identity.currentIdentityGeneration();
    const isSame = isHeld(did) && held?.generation === generation;
    if (isSame && hydration) return hydration;
    if (isSame && view.get().isLoaded) return Promise.resolve();

    const shown = isHeld(did) ? view.get().prefs : DEFAULT_NOTIFY_PREFS;
    held = { did, generation };
    owed = {};
    run += 1;
    show(shown, false);
    return hydrateNow(did);
  }

  return {
    hydrateNotifyPrefs,

    /**
     * Loads the settings again because another device may have changed them. The current ones stay
     * valid until the answer arrives.
     */
    async refreshNotifyPrefs(did: Did): Promise<void> {
      // A load that is already running may have missed another device's change, so a new one
      // follows.
      await hydration;
      if (bodyOf(did) !== bodyOf(identity.currentIdentity() ?? '')) return;
      // If other devices report several changes at once, the settings are loaded only once.
      if (isActive() && view.get().isLoaded) await (hydration ?? hydrateNow(did));
      else await hydrateNotifyPrefs(did);
    },

    updateNotifyPrefs: update,

    /**
     * Reads this device's copy of an identity's settings. This works offline and for every identity
     * on the device. Right after a sign-in there is no copy yet. Names are hidden until then,
     * because the user may have chosen that on another device.
     */
    async loadCachedNotifyPrefs(did: Did): Promise<NotifyPrefs> {
      if (isHeld(did) && view.get().isLoaded) return view.get().prefs;
      const failed = logFailure('[notify-prefs] cache read failed', { did });
      const copy = await readCopy(did).catch(failed);
      if (!copy) return DEFAULT_NOTIFY_PREFS;
      return copy.isStored ? copy.prefs : { ...copy.prefs, preview: 'hidden' };
    },

    notifyPrefs: () => view.get().prefs,
    areNotifyPrefsLoaded: () => view.get().isLoaded,
    subscribeNotifyPrefs: view.subscribe,
  };
}

const copyKey = (did: Did): string => `notify.prefs.v1.${bodyOf(did)}`;

const merge = (
  prefs: NotifyPrefs,
  patch: NotifyPatch & { version?: number } = {},
): NotifyPrefs => ({
  ...prefs,
  ...patch,
  categories: { ...prefs.categories, ...patch.categories },
});

/**
 * Reads the settings from the account settings. `copy` replaces the encrypted ones if this device
 * can't decrypt them.
 */
function prefsFrom({ wire, blob }: Settings.SettingsState, copy: NotifyPrefs): NotifyPrefs {
  const { notifyOn, notifyDm, notifyGroup, notifyCall, version } = wire;
  const prefs = blob ? prefsFromBlob(blob, notifyOn, version) : copy;
  const { dm, group, call } = prefs.categories;
  // The encrypted settings also contain these three. But a device without the key can only change
  // the unencrypted fields, so those are newer.
  const categories = {
    dm: notifyDm ?? dm,
    group: notifyGroup ?? group,
    call: notifyCall ?? call,
  };
  return merge(prefs, { receive: notifyOn, version, categories });
}

/**
 * Separates the settings that the store must be able to read, so that it doesn't send unwanted
 * pushes, from those that only the identity's devices can read.
 */
function split({ receive, categories, ...others }: NotifyPatch = {}) {
  const { dm, group, call, ...otherCategories } = { ...categories };
  return {
    plain: { notifyOn: receive, notifyDm: dm, notifyGroup: group, notifyCall: call },
    encrypted: { ...others, categories: otherCategories },
  };
}
