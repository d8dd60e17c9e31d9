import { bytesToHex } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { GROUP_KEY_STEP } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-time';
import { bodyOf, type Did, normalizeDid } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { whileCurrent } from '@/lib/while-current';
import type { DeviceSession } from '@/services/e2ee/device-record';
import {
  applyAnnouncement,
  holdAnnouncementKey,
} from '@/services/groups/announcements/announcement-reader';
import { putMembersKey, putOwnersKey } from '@/services/groups/keys/doubtful-keys';
import { ingestKeyDist } from '@/services/groups/keys/group-key-dist';
import { decodeKeyDistFrame } from '@/services/groups/keys/group-key-frames';
import { getGroupKey } from '@/services/groups/keys/group-keyring';
import { noteUnaskedGroup } from '@/services/groups/normal/unasked-groups';
import { checkGroupMember, getGroup } from '@/services/groups/requests/group-requests';
import type { GroupRecord, KeyDistFrame } from '@/services/groups/requests/group-types';
import { upsertMyGroupRef } from '@/services/groups/requests/my-group-requests';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import type { KeyGiving } from './key-giving';
import type { KeyRequests } from './key-requests';

const KEY_LENGTH = 32;

interface KeyIngestDoors {
  refreshGroupSubs(): void;
  pullGroup(groupId: string): Promise<boolean>;
}

/** Takes in keys of normal groups. The first of a group is how the identity hears that it was added. */
export function createKeyIngest(
  ports: GroupFlowPorts,
  doors: KeyIngestDoors,
  neighbours: {
    recoveries: KeyRecoveries;
    requests: KeyRequests;
    giving: Pick<KeyGiving, 'giveWhatIsOwed'>;
  },
) {
  const { account, chats, contactStore, contactsSync, groupStore, normalGroups } = ports;
  const { recoveries, requests, giving } = neighbours;
  const groups = createSharedRuns<GroupRecord | null>();
  /** What became possible with the key of an epoch: sending what waited, and reading. */
  const followUps = new Map<string, Promise<boolean>>();

  /** A new key often means that somebody was removed, who is no longer to be heard. */
  async function catchUp(session: DeviceSession, groupId: string): Promise<boolean> {
    await normalGroups.refreshGroupState(groupId, session.did);
    const [hasPulled] = await Promise.all([
      doors.pullGroup(groupId),
      chats.flushOutboxForGroup(groupId),
      // An owner can let people in before this device has the key for them.
      giving.giveWhatIsOwed(session, groupId),
    ]);
    return hasPulled;
  }

  function followUp(session: DeviceSession, groupId: string, entry: string): void {
    const work = catchUp(session, groupId).catch((error) => {
      logFailure('[relay-service] group key recovery failed:')(error);
      return false;
    });
    followUps.set(entry, work);
    void work.then((isDone) => {
      // The next key of this epoch tries again.
      if (!isDone && followUps.get(entry) === work) followUps.delete(entry);
    });
  }

  /** The owner may always give keys, members only such as this device lacks and the group has. */
  async function mayGive(sender: Did, group: GroupRecord, frame: KeyDistFrame, isHeld: boolean) {
    const { groupId, keyEpoch } = frame;
    if (bodyOf(sender) === bodyOf(group.ownerDid)) return true;
    const isReal = GROUP_KEY_STEP ? keyEpoch <= group.keyEpoch : keyEpoch === group.keyEpoch;
    return !isHeld && isReal && (await checkGroupMember(groupId, sender)).isMember;
  }

  /**
   * A key that was on its way doesn't bring back a group that the identity has left, and whoever is
   * blocked doesn't go on talking in a new one.
   */
  const belongsTo = async (
    { groupId, ownerDid, dissolved }: GroupRecord,
    self: Did,
  ): Promise<boolean> =>
    !!groupStore.getMyGroup(groupId) ||
    (!dissolved &&
      !contactStore.isBlocked(ownerDid) &&
      (await checkGroupMember(groupId, self)).isMember);

  /**
   * Whoever may not write to this identity doesn't get round that with a group of their own. Fails when
   * nobody can be asked whether they may by now.
   */
  async function mayBringIn(owner: Did, self: Did): Promise<boolean> {
    if (chats.allowsIncomingMsg(owner)) return true;
    await contactsSync.refreshBeforeRefusal(self);
    return chats.allowsIncomingMsg(owner);
  }

  /** They know only of groups to which they were added themselves, and of those in the own list. */
  async function tellOwnDevices(groupId: string, self: Did): Promise<void> {
    await upsertMyGroupRef({ ownerDid: self, groupId, role: 'member' });
    await ports.sendMyGroupsSyncNotice();
  }

  function enter({ groupId, ownerDid, name }: GroupRecord, self: Did): void {
    const role = bodyOf(ownerDid) === bodyOf(self) ? 'owner' : 'member';
    const { joinedAt = serverTimeNow(), ...held } = groupStore.getMyGroup(groupId) ?? {};
    groupStore.upsertMyGroup({ ...held, groupId, role, joinedAt });
    chats.addGroupConversation(groupId, name);
    doors.refreshGroupSubs();
  }

  return {
    /** Fails when the store can't be asked, so that the message comes again. */
    async ingestGroupKey(senderBody: Uint8Array, bytes: Uint8Array): Promise<void> {
      const session = account.session();
      const frame = decode(bytes);
      if (!session || !frame) return;
      const { did: self } = session;
      const { groupId, keyEpoch, announcement } = frame;
      const sender = normalizeDid(bytesToHex(senderBody));
      const entry = `${self}/${groupId}/${keyEpoch}`;

      await whileCurrent(
        () => Number(account.sameAccount(session)),
        async (step) => {
          const group = await step(groups.run(`${self}/${groupId}`, () => getGroup(groupId)));
          if (!group) {
            console.warn(`[relay-service] GroupKeyDist:群不存在 group=${groupId.slice(0, 8)}`);
            return;
          }
          if (!(await step(belongsTo(group, self)))) return;
          // In the list of chats a group stays that the identity was removed from.
          const isKnown =
            !!groupStore.getMyGroup(groupId) || !!chats.conversationIdForGroup(groupId);
          const hasApplied = !isKnown && (await step(ports.hasAppliedToGroup(self, groupId)));
          const isUnasked = !isKnown && !hasApplied && bodyOf(group.ownerDid) !== bodyOf(self);
          if (isUnasked && !(await step(mayBringIn(group.ownerDid, self)))) {
            console.log(`[relay-service] stranger's group refused group=${groupId.slice(0, 8)}`);
            return;
          }
          const former = await step(getGroupKey(self, groupId, keyEpoch));
          if (!former || !groupStore.getMyGroup(groupId)) followUps.delete(entry);
          const isAllowed = await step(mayGive(sender, group, frame, !!former));
          // Several members answer a newcomer, and the first has been believed.
          if (!isAllowed && former && equals(former, frame.key)) return;
          const people = {
            self,
            sender,
            owner: group.ownerDid,
            allowed: isAllowed ? [sender] : [],
          };
          // Nobody else could tell an owner which key is right.
          const isFinal = [sender, self].some((did) => bodyOf(did) === bodyOf(group.ownerDid));
          const taken = await step(
            ingestKeyDist(isFinal ? putOwnersKey : putMembersKey, people, bytes).catch((error) => {
              // A key that only couldn't be stored, as on a locked phone, has to come again.
              if (isAllowed && !hasCode(error, 'ERR_GROUP_KEY_CONFLICT')) throw error;
              logFailure('[relay-service] GroupKeyDist 拒收:')(error);
            }),
          );
          if (!taken) return;
          // What the former one didn't open can be read now.
          if (former && !equals(former, frame.key)) followUps.delete(entry);

          if (announcement) {
            await step(holdAnnouncementKey(self, groupId, announcement));
            await step(applyAnnouncement(self, groupId, group));
          }
          await step(normalGroups.confirmInviteApplication(self, groupId, group.name));
          if (followUps.has(entry)) return;

          if (isUnasked) await step(noteUnaskedGroup(self, groupId));
          enter(group, self);
          if (hasApplied) {
            const failed = logFailure('[relay-service] own devices not told of the group:');
            tellOwnDevices(groupId, self).catch(failed);
          }
          recoveries.clearKeyRecovery(groupId);
          recoveries.allowNext(self, groupId, keyEpoch);
          await step(requests.noteReceived(session, groupId, keyEpoch));
          followUp(session, groupId, entry);
        },
      );
    },

    forgetFollowUps: (): void => followUps.clear(),
  };
}

/** Null for what is no key of a group. */
function decode(bytes: Uint8Array): KeyDistFrame | null {
  try {
    const frame = decodeKeyDistFrame(bytes);
    const isWhole = /^[0-9a-f]{32}$/.test(frame.groupId) && frame.key.length === KEY_LENGTH;
    return isWhole ? frame : null;
  } catch {
    return null;
  }
}
