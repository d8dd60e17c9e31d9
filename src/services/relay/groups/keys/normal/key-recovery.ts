import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { pause } from '@/lib/wait';
import { whileCurrent } from '@/lib/while-current';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { isKeyCertain, isKeyInDoubt } from '@/services/groups/keys/doubtful-keys';
import { chainPosition, isSteppedTo } from '@/services/groups/keys/group-key-chain';
import { joinEpochsOf } from '@/services/groups/keys/group-key-serving';
import { currentGroupKey } from '@/services/groups/keys/group-keyring';
import {
  beginOwedEpoch,
  drawOwedKey,
  isRotationOwed,
  noteOwedRotation,
  sealingGroupKey,
} from '@/services/groups/keys/owed-rotation';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { getGroup, rekeyGroup } from '@/services/groups/requests/group-requests';
import { listMembers } from '@/services/groups/requests/group-roster';
import type { GroupRecord } from '@/services/groups/requests/group-types';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import { runPool } from '@/services/relay/sync/run-pool';
import type { KeyGiving } from './key-giving';
import { type KeyRequests, OWNER_ANSWERS_MS } from './key-requests';

const GROUPS_AT_ONCE = 2;
/** Then a newcomer's question lies with all who could answer it. */
const LAST_QUESTION_MS = 60_000;

interface KeyRecoveryDoors {
  refreshGroupSubs(): void;
  pullGroup(groupId: string): Promise<boolean>;
  /** Never fails. */
  sendOwedLines(groupId: string): Promise<void>;
}

type Step = <V>(work: Promise<V>) => Promise<V>;

/**
 * Gets the keys that this device lacks in normal groups:
 *
 *     no current key ............ ask the owner, the own other devices and some members
 *     an epoch is missing ....... the same for that epoch, once a current key is here
 *     own group, nobody has it .. draw a new key
 *
 * An owner also lacks the current key when somebody was removed and no key was made since. Without
 * that, an interrupted removal would let the removed member read on.
 */
export function createKeyRecovery(
  { account, announcements, chats, groupStore, normalGroups }: GroupFlowPorts,
  doors: KeyRecoveryDoors,
  neighbours: {
    recoveries: KeyRecoveries;
    requests: KeyRequests;
    giving: Pick<KeyGiving, 'giveNewKey' | 'giveWhatIsOwed'>;
  },
) {
  const { recoveries, requests, giving } = neighbours;
  /** Each member of a group gets a new key by a message of their own. */
  const inTurn = createQueue();

  const isHere = (session: DeviceSession, groupId: string): boolean =>
    account.sameAccount(session) && groupStore.getMyGroup(groupId) !== undefined;

  /** Runs a task for as long as the identity is signed in and has the group. */
  async function inGroup(
    session: DeviceSession,
    groupId: string,
    task: (step: Step) => Promise<void>,
  ): Promise<void> {
    if (!isHere(session, groupId)) return;
    await whileCurrent(() => Number(isHere(session, groupId)), task);
  }

  /** Whether everybody can get from the newest held key to the group's epoch by themselves. */
  async function isUpToDate(self: Did, { groupId, keyEpoch }: GroupRecord): Promise<boolean> {
    const current = await sealingGroupKey(self, groupId);
    if (!current) return false;
    const held = chainPosition('normal', current.keyEpoch);
    if (held >= keyEpoch) return true;
    return isSteppedTo(held, keyEpoch, joinEpochsOf(await listMembers(groupId)));
  }

  const recoverCurrentKey = (session: DeviceSession, groupId: string): Promise<void> =>
    inGroup(session, groupId, async (step) => {
      const { did: self } = session;
      const isOwner = groupStore.getMyGroup(groupId)?.role === 'owner';
      const hasKey = async () => !!(await currentGroupKey(self, groupId));
      if (!isOwner && (await step(hasKey()))) return recoveries.clearKeyRecovery(groupId);

      const group = await step(getGroup(groupId));
      if (!group?.ownerDid || group.dissolved) return;
      const isHeld = isOwner ? () => isUpToDate(self, group) : hasKey;
      const isOwed = isOwner && (await step(isRotationOwed(self, groupId)));
      if (await step(isHeld())) {
        recoveries.clearKeyRecovery(groupId);
        if (isOwed) await step(giving.giveNewKey(session, groupId));
        if (isOwner) await step(giving.giveWhatIsOwed(session, groupId));
        return;
      }
      // Whoever was asked may have left the app long ago. Others may be here, and an owner can draw a new key.
      recoveries.lookAgain(groupId, () => inTurn(() => recoverMissingGroupKey(groupId)));
      // Nobody else can have the key that this device was about to make.
      if (isOwed) return ownerRekey(session, group);

      await step(recoveries.noteMiss(self, groupId));
      const kind = `current:${group.keyEpoch}`;
      const wanted = { owner: group.ownerDid, kind, isHeld };
      if (await step(requests.askMembers(session, groupId, wanted))) {
        recoveries.noteAttempt(groupId);
      }
      // It may have come before the miss was noted.
      if (await step(isHeld())) return recoveries.clearKeyRecovery(groupId);
      if (isOwner && recoveries.isHopeless(groupId)) await ownerRekey(session, group);
    });

  /** The owner can write at once: until all members of a large group have the key, it takes minutes. */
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
  }

  async function ownerRekey(session: DeviceSession, group: GroupRecord): Promise<void> {
    const { did: self } = session;
    const { groupId, keyEpoch } = group;
    try {
      await noteOwedRotation(self, groupId);
      const beginAfter = async (epoch: number) => (await rekeyGroup(groupId, epoch)).newEpoch;
      const epoch = await beginOwedEpoch(self, groupId, keyEpoch, beginAfter);
      await drawKey(session, groupId, epoch);
      void announcements.resealAnnouncementIfNeeded(self, groupId, false);
      await giving.giveWhatIsOwed(session, groupId);
    } catch (error) {
      logFailure('[relay-service] 群主重钥失败(下轮再试):')(error);
    }
  }

  const requestEpochKey = (session: DeviceSession, groupId: string, epoch: number): Promise<void> =>
    inGroup(session, groupId, async (step) => {
      const isHeld = () => isKeyCertain(session.did, groupId, epoch);
      if (await step(isHeld())) return;
      const owner =
        groupStore
          .getGroupMembers(groupId)
          .find(({ role, status }) => role === 'owner' && status === 'active')?.memberRef ??
        (await step(ownerOf(groupId)));
      if (!owner) return;
      const isInDoubt = await step(isKeyInDoubt(session.did, groupId, epoch));
      const wanted = { owner, kind: `${epoch}`, isHeld, isInDoubt, epoch };
      await step(requests.askMembers(session, groupId, wanted));
    });

  async function recoverMissingGroupKey(groupId: string, epoch?: number): Promise<void> {
    const session = account.session();
    const mayRun = () => session && account.isConnected() && isHere(session, groupId);
    if (!session || !mayRun()) return;
    // Members of private groups ask each other on the group's topic, and mustn't wait for their turn here.
    if (await getGk(session.did, groupId)) return;
    const recover = async () => {
      if (!mayRun()) return;
      if (epoch === undefined) return recoverCurrentKey(session, groupId);
      if (await currentGroupKey(session.did, groupId)) {
        return requestEpochKey(session, groupId, epoch);
      }
      return recoverMissingGroupKey(groupId);
    };
    await recoveries.run(session.did, groupId, recover, epoch);
  }

  return {
    recoverMissingGroupKey,

    /** `epoch` is what the store gave for the removal. */
    async rotateGroupKeyAfterKick(groupId: string, epoch: number, removed: Did): Promise<void> {
      const session = account.session();
      if (!session) throw new Error('relay-service 未启动');
      await drawKey(session, groupId, epoch, removed).catch((error) => {
        // Nothing is written to the group until there is a key.
        recoveries.allowNext(session.did, groupId);
        recoverMissingGroupKey(groupId).catch(logFailure('[group-key] 待换钥重试失败:'));
        throw error;
      });
      // The one about the removal may have waited.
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
     * By a link. The owner is asked first, who then tells the group of the newcomer. Questions and
     * answers can get lost, and nothing else may ask for a long time.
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
        // The newcomer doesn't know yet who else is there.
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
