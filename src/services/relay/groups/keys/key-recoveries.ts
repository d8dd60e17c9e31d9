import { GROUP_REKEY_FALLBACK_MS } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-clock';
import { type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { appState } from '@/platform/app-state';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { createGroupKeyRecoveryGate } from '@/services/relay/groups/group-key-recovery-gate';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

const RETRY_MS = 20_000;
/**
 * The group's text field closes if the key is still missing this long after the first `noteMiss`.
 * Usually the key comes sooner, and texts written meanwhile wait for it. Closing the field for a
 * moment would lose key presses.
 */
const SHOWN_AFTER_MS = 10_000;
/**
 * The owner must ask other members for the key at least this many times before creating a new one.
 */
const FEWEST_ATTEMPTS = 2;
/**
 * A group's owner may replace a key once it has been missing for `GROUP_REKEY_FALLBACK_MS`. The
 * first repeated search begins this much after that moment, so that the owner can replace the key
 * at once if the search fails.
 */
const MARGIN_MS = 1000;
const LONGEST_PAUSE_MS = 120_000;
/**
 * In large private groups, the longest pause between two requests for a key is this time multiplied
 * by the number of members, because each request keeps many phones busy.
 */
const PAUSE_PER_MEMBER_MS = 1000;

interface Recovery {
  /** The server time at which the key was first found missing. */
  since: number;
  attempts: number;
}

interface Look {
  pauseMs: number;
  isDue: boolean;
}

export type KeyRecoveries = ReturnType<typeof createKeyRecoveries>;

/**
 * Remembers which groups lack their current key on this device, and since when. A restart of
 * messaging doesn't reset that time.
 */
export function createKeyRecoveries({
  account,
  groupStore,
}: Pick<GroupFlowPorts, 'account' | 'groupStore'>) {
  const gate = createGroupKeyRecoveryGate(RETRY_MS);
  const recoveries = new Map<string, Recovery>();
  const looks = new Map<string, Look>();

  async function load(did: Did, groupId: string): Promise<Recovery> {
    const key = sinceKey(did, groupId);
    const stored = await kvGet(key).catch(nothingIfDamaged);
    if (typeof stored === 'number') return { since: stored, attempts: 0 };
    const since = serverTimeNow();
    kvSet(key, since).catch(logFailure('[group-key] 缺钥时间保存失败:'));
    return { since, attempts: 0 };
  }

  /**
   * Calls `look` after a pause if the group's key is still missing then. The pauses get longer. The
   * members who have the key may be offline now, and it could take long until something else asks
   * for it.
   */
  function lookAgain(groupId: string, look: () => Promise<void>, members = 0): void {
    const last = looks.get(groupId);
    if (last?.isDue) return;
    const longestMs = Math.max(LONGEST_PAUSE_MS, members * PAUSE_PER_MEMBER_MS);
    const firstMs = Math.max(RETRY_MS, GROUP_REKEY_FALLBACK_MS) + MARGIN_MS;
    const next = { pauseMs: last ? Math.min(2 * last.pauseMs, longestMs) : firstMs, isDue: true };
    looks.set(groupId, next);
    const lookLater = async () => {
      await pause(next.pauseMs);
      if (looks.get(groupId) !== next) return;
      next.isDue = false;
      // Doesn't ask other members for the group's key while the app is in the background. The sync
      // on the user's return asks for it.
      if (appState.current === 'background') return;
      // Lets `look` search for the group's key at once, even if the signed-in identity has only
      // just searched for it.
      const session = account.session();
      if (session) gate.clear(gateKey(session.did, groupId));
      await look();
    };
    lookLater().catch((error) => {
      logFailure('[group-key] 补钥重试失败:')(error);
      lookAgain(groupId, look, members);
    });
  }

  return {
    /**
     * Runs `recover` to search for a group's key, or for the key of one epoch. For each key, only
     * one search runs at a time, and not too often.
     */
    run: (did: Did, groupId: string, recover: () => Promise<void>, epoch?: number): Promise<void> =>
      gate.run(gateKey(did, groupId, epoch), recover),

    /** Lets the device ask for the group's key again at once, without the usual pause. */
    allowNext: (did: Did, groupId: string, epoch?: number): void =>
      gate.clear(gateKey(did, groupId, epoch)),

    async noteMiss(did: Did, groupId: string): Promise<void> {
      const recovery = recoveries.get(groupId) ?? (await load(did, groupId));
      recoveries.set(groupId, recovery);
      const show = () => {
        if (recoveries.get(groupId) === recovery) groupStore.setGroupRecovering(groupId, true);
      };
      setTimeout(show, Math.max(0, recovery.since + SHOWN_AFTER_MS - serverTimeNow()));
    },

    noteAttempt(groupId: string): void {
      const recovery = recoveries.get(groupId);
      if (recovery) recovery.attempts += 1;
    },

    /**
     * Whether this device has searched for the group's key for so long that probably no member has
     * it. The owner then has to create a new one.
     */
    isHopeless(groupId: string): boolean {
      const { since, attempts } = recoveries.get(groupId) ?? { since: 0, attempts: 0 };
      return attempts >= FEWEST_ATTEMPTS && serverTimeNow() - since >= GROUP_REKEY_FALLBACK_MS;
    },

    lookAgain,

    /**
     * Stops the search for a group's key, because the key is here or the user has left the group.
     */
    clearKeyRecovery(groupId: string): void {
      recoveries.delete(groupId);
      looks.delete(groupId);
      const session = account.session();
      if (session) {
        gate.clear(gateKey(session.did, groupId));
        kvRemove(sinceKey(session.did, groupId)).catch(() => {});
      }
      // Reopens the group's text field, which may have closed while the key was missing.
      groupStore.setGroupRecovering(groupId, false);
    },

    forgetAll(): void {
      recoveries.clear();
      looks.clear();
      gate.reset();
    },
  };
}

const gateKey = (did: Did, groupId: string, epoch?: number): string =>
  [didHex(did), groupId, ...(epoch === undefined ? [] : [epoch])].join(':');

const sinceKey = (did: Did, groupId: string): string => `gkrecover.since.${didHex(did)}.${groupId}`;
