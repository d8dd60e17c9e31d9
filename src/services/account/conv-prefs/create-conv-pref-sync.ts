import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { isStaleVersion } from '@/services/http/refusals';
import type { AccountDb } from '@/state/db/create-account-db';
import type * as dao from './conv-pref-dao';
import { mergeRemote, mergeSynced, toConvPref, toRemotePref } from './conv-pref-merge';
import { type ConversationPref, defaultPref, type SyncedField } from './conv-pref-model';
import type * as requests from './conv-pref-requests';
import type { ConvPref } from './conv-pref-requests';
import { CONV_PREF_SCOPE } from './create-conv-pref-dao';
import { createPrefOutbox, fieldsOf } from './pref-outbox';

const UNSENT_SCOPE = 'conv_pref.unsent';

/** How often a write is tried, if other devices change the same record at the same time. */
const TRIES = 3;

interface PrefSyncPorts
  extends Pick<typeof requests, 'getConvPref' | 'listAllConvPrefs' | 'putConvPref'> {
  repository: Pick<typeof dao, 'readCursor' | 'writeCursor'> & {
    getAccountDb(): AccountDb | null;
  };
  serverTimeNow(): number;
  /** Tells the user's other devices that a conversation was muted or unmuted. */
  notifyMuteCommitted(owner: Did): Promise<unknown>;
}

/**
 * Reads and changes a conversation's settings on this device. Their `version` is that of the
 * store's record on which they are based.
 */
interface LocalPrefs {
  read(sessionId: string): ConversationPref | undefined;
  apply(pref: ConversationPref): Promise<void>;
}

/** State that belongs to one identity, and is dropped when another one signs in. */
interface Account {
  owner: Did;
  db: AccountDb | null;
  outbox: ReturnType<typeof createPrefOutbox>;
  inTurn: ReturnType<typeof createKeyedQueue>;
}

/**
 * Keeps pins, mutes and read marks the same on all devices of the identity. A device never
 * overwrites a record that it hasn't seen:
 *
 *   changed here ──> written as the next version ──> accepted
 *                      ^                       └───> refused, as another device was quicker
 *                      └── merged with its record <────┘
 */
export function createPrefSync(ports: PrefSyncPorts) {
  const { repository, serverTimeNow, getConvPref, listAllConvPrefs, putConvPref } = ports;
  let account: Account | null = null;

  function accountOf(owner: Did): Account {
    const db = repository.getAccountDb();
    if (account?.owner !== owner || account.db !== db) {
      account = { owner, db, outbox: outboxIn(db), inTurn: createKeyedQueue() };
    }
    return account;
  }

  const outboxIn = (db: AccountDb | null) =>
    createPrefOutbox({
      load: async () => db && (await repository.readCursor(db, UNSENT_SCOPE))?.cursor,
      save: async (text) => {
        if (db) await repository.writeCursor(db, UNSENT_SCOPE, text, serverTimeNow());
      },
    });

  const isLive = (own: Account): boolean => account === own && repository.getAccountDb() === own.db;

  async function readOwnerSeq(db: AccountDb | null): Promise<number> {
    if (!db) return 0;
    const row = await repository
      .readCursor(db, CONV_PREF_SCOPE)
      .catch(logFailure('[convPref] 读水位失败,按 0 走(会全量拉一次):'));
    return Number(row?.cursor) || 0;
  }

  async function writeOwnerSeq(db: AccountDb | null, ownerSeq: number): Promise<void> {
    if (!db) return;
    await repository
      .writeCursor(db, CONV_PREF_SCOPE, `${ownerSeq}`, serverTimeNow())
      .catch(logFailure('[convPref] 写水位失败,下次会重拉这一批:'));
  }

  /**
   * Sends the unsent settings of a conversation to the store. Resolves to whether it has sent any.
   */
  async function send(own: Account, sessionId: string, prefs: LocalPrefs): Promise<boolean> {
    await own.outbox.ready();
    for (let tries = 1; isLive(own); tries += 1) {
      const pref = prefs.read(sessionId);
      const unsent = own.outbox.unsentOf(sessionId);
      if (!pref || fieldsOf(unsent).length === 0) return false;
      const written = { version: pref.version + 1, updatedAt: serverTimeNow() };
      try {
        await putConvPref(toConvPref({ ...pref, ...written }), own.owner);
      } catch (error) {
        if (tries === TRIES || !isStaleVersion(error)) throw error;
        await catchUp(own, sessionId, prefs);
        continue;
      }
      if (!isLive(own)) return true;
      own.outbox.settle(sessionId, unsent);
      if (unsent.muted || unsent.muteUntil) {
        ports.notifyMuteCommitted(own.owner).catch(logFailure('[convPref] mute notice failed:'));
      }
      await prefs.apply({ ...(prefs.read(sessionId) ?? pref), ...written });
      return true;
    }
    return false;
  }

  async function catchUp(own: Account, sessionId: string, prefs: LocalPrefs): Promise<void> {
    const { pref: held } = await getConvPref(sessionId, own.owner);
    const local = prefs.read(sessionId);
    if (!held || !local || !isLive(own)) return;
    const unsent = fieldsOf(own.outbox.unsentOf(sessionId));
    await prefs.apply(mergeSynced(local, toRemotePref(held), unsent));
  }

  const sendInTurn = (own: Account, sessionId: string, prefs: LocalPrefs): Promise<boolean> =>
    own
      .inTurn(sessionId, () => send(own, sessionId, prefs))
      .catch((error) => {
        logFailure(`[convPref] 上行失败(${sessionId.slice(0, 8)}…),留待下轮重推:`)(error);
        return false;
      });

  return {
    /** Merges the changes that other devices have made since the last call. */
    async pullConvPrefs(
      prefs: LocalPrefs,
      owner: Did,
      applyNotes?: (owner: Did, prefs: readonly ConvPref[]) => Promise<void>,
    ): Promise<{ applied: number; skipped: number; maxOwnerSeq: number }> {
      const own = accountOf(owner);
      const since = await readOwnerSeq(own.db);
      await own.outbox.ready();
      if (!isLive(own)) return { applied: 0, skipped: 0, maxOwnerSeq: since };

      const listSince = (seq: number) => listAllConvPrefs(seq, undefined, undefined, owner);
      let listed = await listSince(since);
      // The number of the last change never decreases, so the store must have sent a false, higher
      // one before. The saved versions may be too high as well, and then no record would count as
      // newer. So everything is loaded again.
      const isReset = listed.maxOwnerSeq < since;
      if (isReset) listed = await listSince(0);
      let applied = 0;
      let skipped = 0;
      for (const wire of listed.prefs) {
        if (!isLive(own)) break;
        const { sessionAddr: id } = wire;
        if (!id) {
          console.warn('[convPref] 远端一条缺 sessionAddr,跳过');
          continue;
        }
        // Waits until this device has finished sending its own changes to the conversation's
        // settings. Those that the store doesn't have yet must survive the merge.
        const isNews = await own.inTurn(id, async () => {
          const unsent = fieldsOf(own.outbox.unsentOf(id));
          const held = prefs.read(id);
          const local = held && isReset ? { ...held, version: 0 } : held;
          const merged = mergeRemote(local, toRemotePref(wire), defaultPref(id), unsent);
          if (merged.action === 'apply') await prefs.apply(merged.pref);
          return merged.action === 'apply';
        });
        if (isNews) applied += 1;
        else skipped += 1;
      }
      const { maxOwnerSeq } = listed;
      if (isLive(own)) await applyNotes?.(owner, listed.prefs);
      if (isLive(own) && (isReset || maxOwnerSeq > since)) await writeOwnerSeq(own.db, maxOwnerSeq);
      return { applied, skipped, maxOwnerSeq };
    },

    /**
     * Sends a changed setting. Never rejects. If the setting can't be sent now, the next
     * `flushPendingPush` sends it.
     */
    pushConvPref(
      sessionId: string,
      changed: readonly SyncedField[],
      prefs: LocalPrefs,
      owner: Did,
    ): Promise<boolean> {
      const own = accountOf(owner);
      own.outbox.add(sessionId, changed);
      return sendInTurn(own, sessionId, prefs);
    },

    /**
     * Sends all changes that the store doesn't have yet. Resolves to the number of conversations
     * for which this has worked.
     */
    async flushPendingPush(prefs: LocalPrefs, owner: Did): Promise<number> {
      const own = accountOf(owner);
      await own.outbox.ready();
      let sent = 0;
      for (const sessionId of own.outbox.sessionIds()) {
        if (await sendInTurn(own, sessionId, prefs)) sent += 1;
      }
      return sent;
    },

    /** Call this when the identity signs out. Its unsent changes are kept in the database. */
    clearPrefSyncState(): void {
      account = null;
    },
  };
}
