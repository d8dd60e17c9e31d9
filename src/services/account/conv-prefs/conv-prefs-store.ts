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

/** Pins, mutes, read marks and drafts of the conversations of the identity whose data is loaded. */
export function createConvPrefsStore({
  repository,
  sync,
  serverTimeNow,
  applyGroupNotePrefs,
}: ConvPrefsPorts) {
  const prefs = createSnapshot<Prefs>(new Map());
  /** So that whoever reads one twice gets the same object. */
  const defaults = new Map<string, ConversationPref>();
  let owner: Did | null = null;
  /** Moves on with each owner, so that older work ends. */
  let generation = 0;
  /** While the database is read: the changes to be made again on what it holds. */
  let early: (() => void)[] | null = null;
  /** Whoever synchronised hears how far other devices have read, also when a push brings it. */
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

  /** A change that counts even if it comes before the preferences are there. */
  const lasting =
    <Args extends unknown[]>(change: (...args: Args) => void) =>
    (...args: Args): void => {
      early?.push(() => change(...args));
      change(...args);
    };

  /** For this device alone. */
  function change(sessionId: string, fields: Partial<ConversationPref>): void {
    const pref = { ...getPref(sessionId), ...fields };
    show(sessionId, pref);
    store(pref).catch(warnOfWrite);
  }

  /** For the other devices too. */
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

  /** What the synchronisation sees of them. */
  const prefsOf = (begun: number) => ({
    read: (sessionId: string) => (generation === begun ? prefs.get().get(sessionId) : undefined),
    apply: (pref: ConversationPref) => apply(pref, begun),
  });

  /** Takes what the store has, or fails with everything as before. */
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

    /** Resolves when the preferences are there. Never fails. */
    loadConvPrefsForDid(did: Did): Promise<void> {
      if (did !== owner) switchTo(did);
      const begun = generation;
      return inTurn(() => load(did, begun));
    },

    clearConvPrefsInMemory(): void {
      switchTo(null);
      sync.clearPrefSyncState();
    },

    /** Fetches what other devices have changed, and sends what didn't arrive. Never fails. */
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

    /** Without a time, muted without end. */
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

    /** Brings a conversation back into the list. */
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
