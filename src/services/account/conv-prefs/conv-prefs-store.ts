import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { createSnapshot } from '@/lib/snapshot';
import type { applyGroupNotePrefs } from '@/services/account/group-notes';
import { readAccountData } from '@/services/account/read-account-data';
import type { AccountDb } from '@/state/db/create-account-db';
import {
  type ConversationDraft,
  type ConversationPref,
  changedFields,
  comparePrefForList,
  defaultPref,
  isMutedNow,
  isSameDraft,
  isVisible,
} from './conv-pref-model';
import type * as sync from './conv-pref-sync';

type Prefs = ReadonlyMap<string, ConversationPref>;

interface ConvPrefsPorts {
  repository: {
    openAccountDb(did: Did): Promise<AccountDb>;
    getAccountDb(): AccountDb | null;
    loadAllPrefs(db: AccountDb): Promise<ConversationPref[]>;
    upsertPref(db: AccountDb, pref: ConversationPref): Promise<void>;
  };
  sync: Pick<
    typeof sync,
    'pullConvPrefs' | 'pushConvPref' | 'flushPendingPush' | 'clearPrefSyncState'
  >;
  serverTimeNow(): number;
  applyGroupNotePrefs: typeof applyGroupNotePrefs;
}

const warnOfWrite = logFailure('[conv-prefs] 写库失败:');

/** Pins, mutes, read marks and drafts of the signed-in identity's conversations. */
export function createConvPrefsStore({
  repository,
  sync,
  serverTimeNow,
  applyGroupNotePrefs,
}: ConvPrefsPorts) {
  const prefs = createSnapshot<Prefs>(new Map());
  /**
   * The default settings of conversations. They are kept because React requires that repeated reads
   * return the same object.
   */
  const defaults = new Map<string, ConversationPref>();
  let owner: Did | null = null;
  /**
   * Grows when the identity signs out or another one signs in, so that work for the former one
   * stops.
   */
  let generation = 0;
  /**
   * Changes that the user makes while the settings are still being read from the database. They are
   * applied again afterwards. Null once the settings are loaded.
   */
  let early: (() => void)[] | null = null;
  /**
   * Called when another device has read messages. `syncConvPrefs` sets this function. It stays set
   * after the sync, because this device also learns of such changes when the store refuses one of
   * its own.
   */
  let onReadElsewhere: ((pref: ConversationPref) => void) | undefined;
  let inTurn = createQueue();

  function getPref(sessionId: string): ConversationPref {
    const known = prefs.get().get(sessionId) ?? defaults.get(sessionId);
    if (known) return known;
    const pref = defaultPref(sessionId);
    defaults.set(sessionId, pref);
    return pref;
  }

  function show(sessionId: string, pref: ConversationPref | undefined): void {
    const next = new Map(prefs.get());
    if (pref) next.set(sessionId, pref);
    else next.delete(sessionId);
    prefs.set(next);
  }

  async function store(pref: ConversationPref): Promise<void> {
    if (!owner || early) return;
    const db = repository.getAccountDb();
    if (!db) throw new Error('the database is closed');
    await repository.upsertPref(db, pref);
  }

  /** Wraps a change that must not get lost if the settings aren't loaded yet. */
  const lasting =
    <Args extends unknown[]>(change: (...args: Args) => void) =>
    (...args: Args): void => {
      early?.push(() => change(...args));
      change(...args);
    };

  /** Changes fields that are only kept on this device. */
  function change(sessionId: string, fields: Partial<ConversationPref>): void {
    const pref = { ...getPref(sessionId), ...fields };
    show(sessionId, pref);
    store(pref).catch(warnOfWrite);
  }

  /** Changes fields that are shared with the user's other devices. */
  function changeSynced(sessionId: string, fields: Partial<ConversationPref>): void {
    if (early) {
      change(sessionId, fields);
      return;
    }
    const before = getPref(sessionId);
    change(sessionId, { ...fields, updatedAt: serverTimeNow() });
    if (!owner) return;
    sync
      .pushConvPref(
        sessionId,
        changedFields(before, getPref(sessionId)),
        prefsOf(generation),
        owner,
      )
      .catch(logFailure('[conv-prefs] 上行异常:'));
  }

  /**
   * Lets the synchronisation read and change the settings, until the identity signs out or another
   * one signs in.
   */
  const prefsOf = (begun: number) => ({
    read: (sessionId: string) => (generation === begun ? prefs.get().get(sessionId) : undefined),
    apply: (pref: ConversationPref) => apply(pref, begun),
  });

  /**
   * Applies a conversation's settings after a sync with the server. If they can't be saved on this
   * device, restores the former ones and throws the error.
   */
  async function apply(pref: ConversationPref, begun: number): Promise<void> {
    if (generation !== begun) return;
    const { sessionId } = pref;
    const before = prefs.get().get(sessionId);
    show(sessionId, pref);
    try {
      await store(pref);
    } catch (error) {
      if (generation === begun && prefs.get().get(sessionId) === pref) show(sessionId, before);
      throw error;
    }
    const isNews = pref.readWatermark > (before?.readWatermark ?? 0);
    if (generation === begun && isNews) onReadElsewhere?.(pref);
  }

  function switchTo(did: Did | null): void {
    generation += 1;
    owner = did;
    early = did ? [] : null;
    onReadElsewhere = undefined;
    inTurn = createQueue();
    prefs.set(new Map());
  }

  async function load(did: Did, begun: number): Promise<void> {
    if (generation !== begun) return;
    early ??= [];
    const stored = await readAccountData(
      () => repository.openAccountDb(did).then((db) => repository.loadAllPrefs(db)),
      () => generation === begun,
    );
    if (!stored || generation !== begun) return;
    const changes = early;
    early = null;
    prefs.set(new Map(stored.map((pref) => [pref.sessionId, pref])));
    for (const again of changes) again();
  }

  const setDraft = lasting((sessionId: string, draft?: ConversationDraft) => {
    if (!isSameDraft(getPref(sessionId).draft, draft)) change(sessionId, { draft });
  });

  return {
    subscribeConvPrefs: prefs.subscribe,
    getSnapshot: prefs.get,
    getPref,

    /**
     * Resolves when the settings are loaded, or the identity isn't signed in any more. Never
     * rejects.
     */
    loadConvPrefsForDid(did: Did): Promise<void> {
      if (did !== owner) switchTo(did);
      const begun = generation;
      return inTurn(() => load(did, begun));
    },

    clearConvPrefsInMemory(): void {
      switchTo(null);
      sync.clearPrefSyncState();
    },

    /**
     * Loads the changes from other devices, and sends this device's own unsent changes. Never
     * rejects.
     */
    async syncConvPrefs(onRead?: (pref: ConversationPref) => void): Promise<void> {
      if (!owner) return;
      onReadElsewhere = onRead;
      const [did, begun] = [owner, generation];
      await inTurn(async () => {
        if (generation !== begun) return;
        const pulled = await sync.pullConvPrefs(prefsOf(begun), did, applyGroupNotePrefs);
        if (generation !== begun) return;
        const sent = await sync.flushPendingPush(prefsOf(begun), did);
        console.info(
          `[conv-prefs] 同步完成:采纳 ${pulled.applied}、跳过 ${pulled.skipped}、补推 ${sent},水位 ${pulled.maxOwnerSeq}`,
        );
      }).catch((error) => {
        console.warn('[conv-prefs] 同步失败(降级为纯本地):', messageOf(error));
      });
    },

    setPinned: lasting((sessionId: string, pinned: boolean) => {
      changeSynced(sessionId, { pinned, pinnedAt: pinned ? serverTimeNow() : undefined });
    }),

    /** Without `until`, the mute has no end. */
    setMuted: lasting((sessionId: string, muted: boolean, until?: number) => {
      const muteUntil = muted ? until : undefined;
      const before = getPref(sessionId);
      if (muted === before.muted && muteUntil === before.muteUntil) return;
      changeSynced(sessionId, { muted, muteUntil });
    }),

    advanceReadWatermark: lasting((sessionId: string, readWatermark: number) => {
      if (readWatermark > getPref(sessionId).readWatermark)
        changeSynced(sessionId, { readWatermark });
    }),

    setHidden: lasting((sessionId: string, hidden: boolean) => change(sessionId, { hidden })),
    setDeleted: lasting((sessionId: string, deleted: boolean) =>
      change(sessionId, { deleted, ...(deleted && { draft: undefined }) }),
    ),

    /** Shows a hidden or deleted conversation in the list again. */
    reviveConversation: lasting((sessionId: string) => {
      if (!isVisible(getPref(sessionId))) change(sessionId, { hidden: false, deleted: false });
    }),

    setDraft,
    clearDraft: (sessionId: string): void => setDraft(sessionId),

    isConvMuted: (sessionId: string, now = serverTimeNow()): boolean =>
      isMutedNow(getPref(sessionId), now),
    isPrefMuted: (pref: ConversationPref): boolean => isMutedNow(pref, serverTimeNow()),
    isConvVisible: (sessionId: string): boolean => isVisible(getPref(sessionId)),

    sortSessionsForList<Item extends { sessionId: string; lastActiveAt: number }>(
      items: readonly Item[],
    ): Item[] {
      return items
        .map((item) => ({
          item,
          pref: getPref(item.sessionId),
          lastActiveAt: item.lastActiveAt,
        }))
        .sort(comparePrefForList)
        .map(({ item }) => item);
    },
  };
}
