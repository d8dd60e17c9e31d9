import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { isStaleVersion } from '@/services/http/refusals';
import type { AccountDb } from '@/state/db/create-account-db';
import type * as dao from './conv-pref-dao';
import { mergeRemote, mergeSynced, toConvPref, toRemotePref } from './conv-pref-merge';
import {
  type ConversationPref,
  defaultPref,
  type SyncedField,
  type SyncedPref,
} from './conv-pref-model';
import type * as requests from './conv-pref-requests';
import type { ConvPref } from './conv-pref-requests';
import { CONV_PREF_SCOPE } from './create-conv-pref-dao';
import { createPrefOutbox } from './pref-outbox';

const UNSENT_SCOPE = 'conv_pref.unsent';

interface PrefSyncPorts
  extends Pick<typeof requests, 'getConvPref' | 'listAllConvPrefs' | 'putConvPref'> {
  repository: Pick<typeof dao, 'readCursor' | 'writeCursor'> & {
    getAccountDb(): AccountDb | null;
  };
  serverTimeNow(): number;
  /** Tells the identity's other devices. */
  notifyMuteCommitted(owner: Did): Promise<unknown>;
}

type ReadPref = (sessionId: string) => ConversationPref | undefined;
/** Hears what the store has taken in place of a record that lacked changes of other devices. */
type OnReplay = (written: ConversationPref, pushed: ConversationPref) => void;

interface PushResult {
  ok: boolean;
  retried: boolean;
}

/** What ends with the identity. */
interface Account {
  owner: Did;
  db: AccountDb | null;
  outbox: ReturnType<typeof createPrefOutbox>;
  inTurn: ReturnType<typeof createKeyedQueue>;
}

/** Keeps pins, mutes and read marks in step with the identity's other devices. */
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

  /** The record as it is to be here. Undefined when it is no news. */
  function merge(own: Account, local: ConversationPref | undefined, remote: SyncedPref) {
    const merged = mergeRemote(local, remote, defaultPref(remote.sessionId));
    if (merged.action === 'skip') return undefined;
    const unsent = local ? own.outbox.fieldsOf(local) : [];
    if (!local || unsent.length === 0) return merged.pref;
    // One's own change is still on its way, so it comes on top.
    const version = remote.version + 1;
    return { ...mergeSynced(local, remote, unsent), version, updatedAt: serverTimeNow() };
  }

  function commit({ owner, outbox }: Account, pref: ConversationPref, isMuteNews: boolean): void {
    outbox.settle(pref);
    if (isMuteNews) {
      ports.notifyMuteCommitted(owner).catch(logFailure('[convPref] mute notice failed:'));
    }
  }

  async function write(
    own: Account,
    pref: ConversationPref,
    onReplay: OnReplay,
  ): Promise<PushResult> {
    if (!isLive(own)) return { ok: false, retried: false };
    const id = `${pref.sessionId.slice(0, 8)}…`;
    try {
      // Its version has risen more than once, which hides what other devices have written meanwhile.
      if (own.outbox.isOverdue(pref.sessionId)) return await replay(own, pref, onReplay);
      await putConvPref(toConvPref(pref), own.owner);
      if (isLive(own)) commit(own, pref, hasMute(own.outbox.fieldsOf(pref)));
      return { ok: true, retried: false };
    } catch (error) {
      own.outbox.noteOverdue(pref.sessionId);
      if (isLive(own) && isStaleVersion(error)) {
        return replay(own, pref, onReplay).catch((again) => {
          logFailure(`[convPref] 412 重放仍失败(${id}),留待下轮:`)(again);
          return { ok: false, retried: true };
        });
      }
      if (isLive(own)) logFailure(`[convPref] 上行失败(${id}),留待下轮重推:`)(error);
      return { ok: false, retried: false };
    }
  }

  /** Other devices' record gets what was changed here, and is written anew. */
  async function replay(
    own: Account,
    pref: ConversationPref,
    onReplay: OnReplay,
  ): Promise<PushResult> {
    const { pref: held } = await getConvPref(pref.sessionId, own.owner);
    if (!isLive(own)) return { ok: false, retried: true };
    const remote = held && toRemotePref(held);
    const changed = own.outbox.fieldsOf(pref);
    const written = {
      ...(remote ? mergeSynced(pref, remote, changed) : pref),
      // Also above the next change from here, which was made without knowing of these.
      version: Math.max(pref.version, remote?.version ?? 0) + 1,
      updatedAt: serverTimeNow(),
    };
    await putConvPref(toConvPref(written), own.owner);
    if (!isLive(own)) return { ok: true, retried: true };

    const isMuteNews = written.muted !== remote?.muted || written.muteUntil !== remote.muteUntil;
    commit(own, pref, hasMute(changed) && isMuteNews);
    onReplay(written, pref);
    return { ok: true, retried: true };
  }

  return {
    /** Merges what other devices have written since the last time. */
    async pullConvPrefs(
      read: ReadPref,
      apply: (pref: ConversationPref) => Promise<void>,
      owner: Did,
      applyNotes?: (owner: Did, prefs: readonly ConvPref[]) => Promise<void>,
    ): Promise<{ applied: number; skipped: number; maxOwnerSeq: number }> {
      const own = accountOf(owner);
      const since = await readOwnerSeq(own.db);
      await own.outbox.ready();
      if (!isLive(own)) return { applied: 0, skipped: 0, maxOwnerSeq: since };

      const { prefs, maxOwnerSeq } = await listAllConvPrefs(since, undefined, undefined, owner);
      let applied = 0;
      let skipped = 0;
      for (const wire of prefs) {
        if (!isLive(own)) break;
        if (!wire.sessionAddr) {
          console.warn('[convPref] 远端一条缺 sessionAddr,跳过');
          continue;
        }
        // After a push that is under way, since only then it is known what the store has taken.
        const isNews = await own.inTurn(wire.sessionAddr, async () => {
          const pref = merge(own, read(wire.sessionAddr), toRemotePref(wire));
          if (pref) await apply(pref);
          return pref !== undefined;
        });
        if (isNews) applied += 1;
        else skipped += 1;
      }
      if (isLive(own)) await applyNotes?.(owner, prefs);
      if (isLive(own) && maxOwnerSeq > since) await writeOwnerSeq(own.db, maxOwnerSeq);
      return { applied, skipped, maxOwnerSeq };
    },

    /** Never fails: what the store doesn't take now goes with the next `flushPendingPush`. */
    pushConvPref(
      pref: ConversationPref,
      onReplay: OnReplay,
      changed: readonly SyncedField[],
      owner: Did,
    ): Promise<PushResult> {
      const own = accountOf(owner);
      own.outbox.add(pref, changed);
      return own.inTurn(pref.sessionId, async () => {
        await own.outbox.ready();
        return write(own, pref, onReplay);
      });
    },

    /** Sends again what the store hasn't taken. Gives how much it has taken now. */
    async flushPendingPush(read: ReadPref, onReplay: OnReplay, owner: Did): Promise<number> {
      const own = accountOf(owner);
      await own.outbox.ready();
      let sent = 0;
      for (const sessionId of own.outbox.sessionIds()) {
        const result = await own.inTurn(sessionId, async () => {
          if (!isLive(own)) return null;
          const pref = read(sessionId);
          if (!pref) own.outbox.drop(sessionId);
          // It may have arrived while this waited for its turn.
          const isUnsent = pref && own.outbox.fieldsOf(pref).length > 0;
          return isUnsent ? write(own, pref, onReplay) : null;
        });
        if (result?.ok) sent += 1;
      }
      return sent;
    },

    /** For when the identity goes. What wasn't sent is still known when it comes back. */
    clearPrefSyncState(): void {
      account = null;
    },
  };
}

const hasMute = (fields: readonly SyncedField[]): boolean =>
  fields.includes('muted') || fields.includes('muteUntil');
