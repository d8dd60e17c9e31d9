import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { createSharedRuns } from '@/lib/shared-runs';
import { growingPause, pause } from '@/lib/wait';
import { whileCurrent } from '@/lib/while-current';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { chainPosition, isSteppedTo } from '@/services/groups/keys/group-key-chain';
import { joinEpochsOf } from '@/services/groups/keys/group-key-serving';
import { currentGroupKey } from '@/services/groups/keys/group-keyring';
import { owedAdmissions } from '@/services/groups/keys/owed-admissions';
import {
  beginOwedEpoch,
  drawOwedKey,
  isRotationOwed,
  noteOwedRotation,
  sealingGroupKey,
} from '@/services/groups/keys/owed-rotation';
import {
  isHearsay,
  isKeyConfirmed,
  isKeyDisputed,
  isKeyUnconfirmed,
} from '@/services/groups/keys/unconfirmed-keys';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { getGroup, rekeyGroup } from '@/services/groups/requests/group-requests';
import { listMembers } from '@/services/groups/requests/group-roster';
import type { GroupRecord } from '@/services/groups/requests/group-types';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { GroupMessageDoors } from '@/services/relay/groups/keys/group-key-flows';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import { runPool } from '@/services/relay/sync/run-pool';
import { pauseAfterFailure } from '@/services/runtime/watch-return';
import type { KeyGiving } from './key-giving';
import { type KeyRequests, OWNER_ANSWERS_MS } from './key-requests';

const GROUPS_AT_ONCE = 2;
/**
 * A newcomer's device asks for the group's key again after longer and longer pauses, until the next
 * one would take this long. Then it asks only as often as any device that lacks a key.
 */
const LAST_QUESTION_MS = 60_000;
/** The first and the longest pause before keys that couldn't be sent are sent again. */
const GIVE_AGAIN_MS = { first: 2000, longest: 600_000 };

type Step = <V>(work: Promise<V>) => Promise<V>;

export type KeyRecovery = ReturnType<typeof createKeyRecovery>;

/**
 * Gets the keys that this device lacks in normal groups:
 *
 *     no current key .............. ask the owner, the user's other devices and some members
 *     the key of an epoch missing . ask the same people for it, once a current key is here
 *     nobody has the current key .. the owner's device makes a new one
 *
 * An owner also counts as lacking the current key if none was made since a member was last removed.
 * Otherwise, after an interrupted removal, the removed member could read on. The same holds if
 * members have given the owner different keys: if no other device of the owner settles that, a new
 * key does. If somebody waits for a key that the owner only has from members, a new one is made at
 * once. A member counts as lacking the current key if a text has waited in vain for the key
 * that replaces the held one.
 */
export function createKeyRecovery(
  { account, announcements, chats, groupStore, normalGroups }: GroupFlowPorts,
  doors: Pick<GroupMessageDoors, 'pullGroup' | 'refreshGroupSubs' | 'sendOwedLines'>,
  neighbours: {
    recoveries: KeyRecoveries;
    requests: KeyRequests;
    giving: Pick<
      KeyGiving,
      'giveNewKey' | 'giveWhatIsOwed' | 'isAnybodyWaiting' | 'isGivingNewKey' | 'noteRemoval'
    >;
  },
) {
  const { recoveries, requests, giving } = neighbours;
  /**
   * If a search doesn't find a group's key, it is repeated later. Only one repeated search runs at
   * a time, because each may end with sending a new key to every member of its group.
   */
  const inTurn = createQueue();
  /**
   * Groups where a text of this user couldn't be sent, because this device lacks the newest key.
   */
  const replaced = new Set<string>();
  const rekeys = createSharedRuns<void>();
  const repeats = createSharedRuns<void>();

  const isHere = (session: DeviceSession, groupId: string): boolean =>
    account.sameAccount(session) && groupStore.getMyGroup(groupId) !== undefined;

  /** Runs a task for a group. Ends it if the user signs out or leaves the group. */
  async function inGroup(
    session: DeviceSession,
    groupId: string,
    task: (step: Step) => Promise<void>,
  ): Promise<void> {
    if (!isHere(session, groupId)) return;
    await whileCurrent(() => Number(isHere(session, groupId)), task);
  }

  /** Whether this device has the group's current key, or one from which it can be derived. */
  async function isUpToDate(
    self: Did,
    { groupId, keyEpoch, ownerDid }: GroupRecord,
  ): Promise<boolean> {
    const current = await sealingGroupKey(self, groupId);
    const isOwner = bodyOf(ownerDid) === bodyOf(self);
    if (!current || (isOwner && (await isKeyDisputed(self, groupId, current.keyEpoch))))
      return false;
    const held = chainPosition('normal', current.keyEpoch);
    if (held >= keyEpoch) return true;
    return isSteppedTo(held, keyEpoch, joinEpochsOf(await listMembers(groupId)));
  }

  const recoverCurrentKey = (session: DeviceSession, groupId: string): Promise<void> =>
    inGroup(session, groupId, async (step) => {
      const { did: self } = session;
      const isOwner = groupStore.getMyGroup(groupId)?.role === 'owner';
      const hasKey = async () => !!(await currentGroupKey(self, groupId));
      const mustBeNewest = isOwner || replaced.has(groupId);
      if (!mustBeNewest && (await step(hasKey()))) return recoveries.clearKeyRecovery(groupId);

      const group = await step(getGroup(groupId));
      if (!group?.ownerDid || group.dissolved) return;
      const isHeld = mustBeNewest ? () => isUpToDate(self, group) : hasKey;
      const isOwed = isOwner && (await step(isRotationOwed(self, groupId)));
      if (await step(isHeld())) {
        replaced.delete(groupId);
        recoveries.clearKeyRecovery(groupId);
        const isInterrupted = isOwed && !giving.isGivingNewKey(groupId);
        if (isInterrupted) await step(giving.giveNewKey(session, groupId));
        if (isOwner) {
          await step(replaceHearsay(session, groupId));
          await step(giving.giveWhatIsOwed(session, groupId));
        }
        return;
      }
      // Asks again later, because the members who were asked may not use the app any more. Others
      // may be online by then, or the owner can create a new key.
      recoveries.lookAgain(groupId, () => inTurn(() => recoverMissingGroupKey(groupId)));
      // This device still has to make the key, so nobody else can have it.
      if (isOwed) return ownerRekey(session, group);

      await step(recoveries.noteMiss(self, groupId));
      const kind = `current:${group.keyEpoch}`;
      const wanted = { owner: group.ownerDid, kind, isHeld };
      if (await step(requests.askMembers(session, groupId, wanted))) {
        recoveries.noteAttempt(groupId);
      }
      // Stops the search if the key has arrived while this device was asking for it.
      if (await step(isHeld())) return recoveries.clearKeyRecovery(groupId);
      if (isOwner && recoveries.isHopeless(groupId)) await ownerRekey(session, group);
    });

  /**
   * Makes a new key and sends it to the members, which takes minutes in a large group. The owner
   * can write with it before that.
   */
  async function drawKey(
    session: DeviceSession,
    groupId: string,
    epoch: number,
    removed?: Did,
  ): Promise<void> {
    await drawOwedKey(session.did, groupId, epoch);
    recoveries.clearKeyRecovery(groupId);
    chats
      .flushOutboxForGroup(groupId)
      .catch(logFailure('[group-key] sending what waited for a key failed:'));
    await giving.giveNewKey(session, groupId, removed);
    // The pull also sends texts again that were written with a false key.
    doors.pullGroup(groupId).catch(logFailure('[group-key] no pull after a new key:'));
  }

  const ownerRekey = (session: DeviceSession, group: GroupRecord): Promise<void> =>
    rekeys.run(`${session.did}/${group.groupId}`, () => rekey(session, group));

  async function rekey(session: DeviceSession, group: GroupRecord): Promise<void> {
    const { did: self } = session;
    const { groupId, keyEpoch } = group;
    try {
      if (!(await isRotationOwed(self, groupId))) await noteOwedRotation(self, groupId);
      const beginAfter = async (epoch: number) => (await rekeyGroup(groupId, epoch)).newEpoch;
      const epoch = await beginOwedEpoch(self, groupId, keyEpoch, beginAfter);
      await drawKey(session, groupId, epoch);
      void announcements.resealAnnouncementIfNeeded(self, groupId, false);
      await giving.giveWhatIsOwed(session, groupId);
    } catch (error) {
      logFailure('[relay-service] 群主重钥失败(下轮再试):')(error);
    }
  }

  /** Whether members wait for a key while this owner's device only has one that others have named. */
  async function isHearsayWanted(self: Did, groupId: string): Promise<boolean> {
    const isOwner = groupStore.getMyGroup(groupId)?.role === 'owner';
    const owed =
      isOwner && (await isHearsay(self, groupId)) ? await owedAdmissions(self, groupId) : [];
    if (owed.length === 0) return false;
    return (await listMembers(groupId)).some(
      ({ status, memberRef }) => status === 'active' && owed.includes(bodyOf(memberRef)),
    );
  }

  /**
   * Makes a new key for members who wait for one, if this owner's device has the present one only
   * from other members. Call this before keys are given, because an owner doesn't give hearsay. Never
   * fails: those who wait get their key later.
   */
  async function replaceHearsay(session: DeviceSession, groupId: string): Promise<void> {
    const replace = async () => {
      const group = (await isHearsayWanted(session.did, groupId)) && (await getGroup(groupId));
      if (group && !group.dissolved) await ownerRekey(session, group);
    };
    await replace().catch(logFailure('[group-key] no new key for those who wait:'));
  }

  const requestEpochKey = (session: DeviceSession, groupId: string, epoch: number): Promise<void> =>
    inGroup(session, groupId, async (step) => {
      const isHeld = () => isKeyConfirmed(session.did, groupId, epoch);
      if (await step(isHeld())) return;
      const owner =
        groupStore
          .getGroupMembers(groupId)
          .find(({ role, status }) => role === 'owner' && status === 'active')?.memberRef ??
        (await step(ownerOf(groupId)));
      if (!owner) return;
      const isUnconfirmed = await step(isKeyUnconfirmed(session.did, groupId, epoch));
      const wanted = { owner, kind: `${epoch}`, isHeld, isUnconfirmed, epoch };
      await step(requests.askMembers(session, groupId, wanted));
    });

  async function recoverMissingGroupKey(groupId: string, epoch?: number): Promise<void> {
    const session = account.session();
    const mayRun = () => session && account.isConnected() && isHere(session, groupId);
    if (!session || !mayRun()) return;
    // Skips private groups. Their members ask for missing keys in another way, on the group's own
    // topic at the relay.
    if (await getGk(session.did, groupId)) return;
    // A device without any current key asks for that one first.
    const wanted = (await currentGroupKey(session.did, groupId)) ? epoch : undefined;
    // Messaging may have stopped meanwhile. A search that can't run must not delay the next one.
    if (!mayRun()) return;
    const recover = () =>
      wanted === undefined
        ? recoverCurrentKey(session, groupId)
        : requestEpochKey(session, groupId, wanted);
    await recoveries
      .run(session.did, groupId, recover, wanted)
      .finally(() => void giveLater(groupId));
  }

  /**
   * If members couldn't be sent their keys, for example because the network was away for a moment,
   * tries again until they have them. Newcomers don't know of the group yet, so they won't ask, and
   * the next sync may be hours away. Never fails.
   */
  async function giveLater(groupId: string): Promise<void> {
    const session = account.session();
    if (!session) return;
    const log = logFailure('[group-key] owed keys not sent:');
    const repeat = async () => {
      for (let failures = 0; await giving.isAnybodyWaiting(session, groupId); failures += 1) {
        await pauseAfterFailure(growingPause(failures, GIVE_AGAIN_MS.first, GIVE_AGAIN_MS.longest));
        recoveries.allowNext(session.did, groupId);
        await recoverMissingGroupKey(groupId).catch(log);
      }
    };
    await repeats.run(`${session.did}/${groupId}`, repeat).catch(log);
  }

  return {
    giveLater,
    recoverMissingGroupKey,
    replaceHearsay,

    /**
     * Members have given this user, who owns the group, different keys. The user's other devices
     * have some time to send the right one. Then this device makes a new one.
     */
    async settleDispute({ did }: DeviceSession, groupId: string): Promise<void> {
      await recoveries.noteMiss(did, groupId);
      recoveries.noteAttempt(groupId);
      recoveries.lookAgain(groupId, () => inTurn(() => recoverMissingGroupKey(groupId)));
    },

    /**
     * Asks the group's members for its newest key, because this user's text can't be sent without
     * it.
     */
    recoverReplacedKey(groupId: string): void {
      replaced.add(groupId);
      recoverMissingGroupKey(groupId).catch(logFailure('[group-key] replaced key not found:'));
    },

    /**
     * Makes a new key after a member was removed. `epoch` is the one that the store has begun
     * because of that.
     */
    async rotateGroupKeyAfterKick(groupId: string, epoch: number, removed: Did): Promise<void> {
      const session = account.session();
      if (!session) throw new Error('relay-service 未启动');
      giving.noteRemoval(groupId, removed, epoch);
      await drawKey(session, groupId, epoch, removed).catch((error) => {
        // Nothing can be written to the group without its new key, so this device tries again to
        // make and send it, without the usual pause.
        recoveries.allowNext(session.did, groupId);
        recoverMissingGroupKey(groupId).catch(logFailure('[group-key] 待换钥重试失败:'));
        throw error;
      });
      void giveLater(groupId);
      // The line in the chat that announces a member's removal may have waited for the key.
      await doors.sendOwedLines(groupId);
    },

    recoverRestoredGroupKeys(groupIds: readonly string[]): void {
      const session = account.session();
      if (!session || !account.isConnected()) return;
      void runPool(groupIds, GROUPS_AT_ONCE, async (groupId) => {
        if (!account.sameAccount(session)) return;
        await recoverMissingGroupKey(groupId).catch(
          logFailure('[relay-service] 恢复群钥失败', { group: groupId.slice(0, 8) }),
        );
      });
    },

    /**
     * Asks for the group's key after this user has joined by a link: first the owner, who then
     * tells the group of the newcomer, and later the members, too. Asks several times, because
     * requests and answers can get lost.
     */
    async onGroupJoined(groupId: string, owner?: Did): Promise<void> {
      doors.refreshGroupSubs();
      const session = account.session();
      if (!session) return;
      await requests.askOwner(session, groupId, owner);
      if (!account.sameAccount(session)) return;
      doors.pullGroup(groupId).catch(logFailure('[relay-service] 入群后拉群失败:'));

      for (let ms = OWNER_ANSWERS_MS; ms < LAST_QUESTION_MS; ms *= 2) {
        await pause(ms);
        if (!isHere(session, groupId) || (await currentGroupKey(session.did, groupId))) return;
        // Loads the list of members, because a newcomer doesn't know yet whom to ask for the key.
        await normalGroups.refreshGroupState(groupId, session.did);
        recoveries.allowNext(session.did, groupId);
        await recoverMissingGroupKey(groupId).catch(
          logFailure('[relay-service] 入群后补群钥失败:'),
        );
      }
    },
  };
}

async function ownerOf(groupId: string): Promise<Did | undefined> {
  const group = await getGroup(groupId);
  return group && !group.dissolved ? group.ownerDid : undefined;
}
