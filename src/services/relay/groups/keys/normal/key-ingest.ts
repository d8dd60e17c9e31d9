import { bytesToHex } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { GROUP_KEY_STEP } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, canonicalDid, type Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { whileCurrent } from '@/lib/while-current';
import type { DeviceSession } from '@/services/e2ee/device-record';
import {
  applyAnnouncement,
  holdAnnouncementKey,
} from '@/services/groups/announcements/announcement-reader';
import { isKeyTaken } from '@/services/groups/keys/derive-epoch-key';
import { ingestKeyDist } from '@/services/groups/keys/group-key-dist';
import { decodeKeyDistFrame } from '@/services/groups/keys/group-key-frames';
import { joinEpochsOf } from '@/services/groups/keys/group-key-serving';
import { heldGroupKeys } from '@/services/groups/keys/group-keyring';
import { OWN_DEVICE } from '@/services/groups/keys/key-votes';
import {
  isKeyDisputed,
  keysToTry,
  mayGiveKey,
  putGivenKey,
  putOwnersKey,
} from '@/services/groups/keys/unconfirmed-keys';
import { noteUnaskedGroup } from '@/services/groups/normal/unasked-groups';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { checkGroupMember, getGroup } from '@/services/groups/requests/group-requests';
import { listMembers } from '@/services/groups/requests/group-roster';
import type { GroupRecord, KeyDistFrame } from '@/services/groups/requests/group-types';
import { upsertMyGroupRef } from '@/services/groups/requests/my-group-requests';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { GroupMessageDoors } from '@/services/relay/groups/keys/group-key-flows';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import type { KeyGiving } from './key-giving';
import type { KeyRecovery } from './key-recovery';
import type { KeyRequests } from './key-requests';

const KEY_LENGTH = 32;

/**
 * Receives the keys of normal groups. The first key of a group tells this user that they were added
 * to it.
 */
export function createKeyIngest(
  ports: GroupFlowPorts,
  doors: Pick<GroupMessageDoors, 'pullGroup' | 'refreshGroupSubs'>,
  neighbours: {
    recoveries: KeyRecoveries;
    requests: KeyRequests;
    giving: Pick<KeyGiving, 'giveWhatIsOwed'>;
    recovery: Pick<KeyRecovery, 'recoverMissingGroupKey' | 'replaceHearsay' | 'settleDispute'>;
  },
) {
  const { account, chats, contactStore, contactsSync, groupStore, normalGroups } = ports;
  const { recoveries, requests, giving, recovery } = neighbours;
  const groups = createSharedRuns<GroupRecord | null>();
  /**
   * The work that follows a new key: sending texts that waited for it, and fetching the group's
   * messages, which it may decrypt. The map's keys name the group, the epoch and the key.
   */
  const followUps = new Map<string, Promise<boolean>>();

  /**
   * Fetches the group's messages, which a new key may decrypt, and its list of members, because a
   * new key often means that a member was removed. Returns false if the messages couldn't be
   * fetched.
   */
  async function catchUp(session: DeviceSession, groupId: string): Promise<boolean> {
    await normalGroups.refreshGroupState(groupId, session.did);
    const [hasPulled] = await Promise.all([
      doors.pullGroup(groupId),
      chats.flushOutboxForGroup(groupId),
      // Sends new members their keys. If the user owns the group, they may have let members in
      // while this device still lacked the key.
      recovery.replaceHearsay(session, groupId).then(() => giving.giveWhatIsOwed(session, groupId)),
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
      // If the group's messages couldn't be fetched, the entry is removed from `followUps`, so that
      // they are fetched again if the owner sends the same key once more.
      if (!isDone && followUps.get(entry) === work) followUps.delete(entry);
    });
  }

  /**
   * Whether the sender may give this key. The owner always may. Members, and the user's other
   * devices, may only give keys that the group really has, and for which this device has no better
   * source than other members.
   */
  async function mayGive(self: Did, sender: Did, group: GroupRecord, frame: KeyDistFrame) {
    const { groupId, keyEpoch } = frame;
    if (bodyOf(sender) === bodyOf(group.ownerDid)) return true;
    const giver = giverOf(sender, self);
    const isReal = GROUP_KEY_STEP ? keyEpoch <= group.keyEpoch : keyEpoch === group.keyEpoch;
    // The first key belongs to epoch 0. One for epoch 1 is made up, and would count as newer.
    if (!isReal || keyEpoch === 1) return false;
    if (!(await mayGiveKey(self, groupId, keyEpoch, giver))) return false;
    if (!(await checkGroupMember(groupId, sender)).isMember) return false;
    if (!GROUP_KEY_STEP || (await heldGroupKeys(self, groupId)).length === 0) return true;
    const isOwner = bodyOf(group.ownerDid) === bodyOf(self);
    const isJoinEpoch = joinEpochsOf(await listMembers(groupId));
    const joins = { kind: 'normal', isOwner, isJoinEpoch } as const;
    return isKeyTaken(self, groupId, { epoch: keyEpoch, key: frame.key }, giver, joins);
  }

  /**
   * Whether this user belongs to the key's group. A late message must not bring back a group that
   * they have left, and a blocked person must not reach them through a new group.
   */
  const belongsTo = async (
    { groupId, ownerDid, dissolved }: GroupRecord,
    self: Did,
  ): Promise<boolean> =>
    !!groupStore.getMyGroup(groupId) ||
    (!dissolved &&
      !(await isStillBlocked(ownerDid, self)) &&
      (await checkGroupMember(groupId, self)).isMember);

  /** Another device may have ended the block, so the list is loaded again before the answer is yes. */
  async function isStillBlocked(owner: Did, self: Did): Promise<boolean> {
    if (!contactStore.isBlocked(owner)) return false;
    await contactsSync.refreshBeforeRefusal(self);
    return contactStore.isBlocked(owner);
  }

  /**
   * Whether a group's owner may add this user to it. Only people who may write to the user may do
   * so. Before the answer is no, the user's contacts and privacy settings are refreshed. Fails if
   * they can't be loaded.
   */
  async function mayBringIn(owner: Did, self: Did): Promise<boolean> {
    if (chats.allowsIncomingMsg(owner)) return true;
    await contactsSync.refreshBeforeRefusal(self);
    return chats.allowsIncomingMsg(owner);
  }

  /**
   * Adds a group to the user's list, and has the user's other devices read that list. They may have
   * refused the group's key, because only this device knows that the user has asked to join.
   */
  async function tellOwnDevices(groupId: string, self: Did): Promise<void> {
    const joinedAt = groupStore.getMyGroup(groupId)?.joinedAt;
    await upsertMyGroupRef({ ownerDid: self, groupId, role: 'member', joinedAt });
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
    /**
     * Saves a group's key that somebody has sent, if they may give it. Fails if the server with the
     * group's data can't be reached, so that the message is tried again.
     */
    async ingestGroupKey(senderBody: Uint8Array, bytes: Uint8Array): Promise<void> {
      const session = account.session();
      const frame = decode(bytes);
      if (!session || !frame) return;
      const { did: self } = session;
      const { groupId, keyEpoch, announcement } = frame;
      const sender = canonicalDid(bytesToHex(senderBody));
      const entry = `${self}/${groupId}/${keyEpoch}/${bytesToHex(frame.key)}`;

      await whileCurrent(
        () => Number(account.sameAccount(session)),
        async (step) => {
          const group = await step(groups.run(`${self}/${groupId}`, () => getGroup(groupId)));
          if (!group) {
            console.warn(`[relay-service] GroupKeyDist:群不存在 group=${groupId.slice(0, 8)}`);
            return;
          }
          // Drops the key if the user is a member of a private group with this id, because keys of
          // private groups never come in direct messages. This is checked only after asking the
          // store for the group: without that request, the store could tell that the user is a
          // member.
          if (await step(getGk(self, groupId))) return;
          if (!(await step(belongsTo(group, self)))) return;
          // Whether this user already knows the group. One that they were removed from stays in the
          // list of chats and counts as known.
          const isKnown =
            !!groupStore.getMyGroup(groupId) || !!chats.conversationIdForGroup(groupId);
          const hasApplied = !isKnown && (await step(ports.hasAppliedToGroup(self, groupId)));
          const isUnasked = !isKnown && !hasApplied && bodyOf(group.ownerDid) !== bodyOf(self);
          if (isUnasked && !(await step(mayBringIn(group.ownerDid, self)))) {
            console.log(`[relay-service] stranger's group refused group=${groupId.slice(0, 8)}`);
            return;
          }
          const former = await step(keysToTry(self, groupId, keyEpoch));
          const isNews = !former.some((key) => equals(key, frame.key));
          if (isNews || !groupStore.getMyGroup(groupId)) followUps.delete(entry);
          const isAllowed = await step(mayGive(self, sender, group, frame));
          if (!isAllowed && !isNews) return;
          const people = {
            self,
            sender,
            owner: group.ownerDid,
            allowed: isAllowed ? [sender] : [],
          };
          const isByOwner = bodyOf(sender) === bodyOf(group.ownerDid);
          const putKey: typeof putOwnersKey = isByOwner
            ? putOwnersKey
            : (did, id, epoch, key) => putGivenKey(did, id, { epoch, key }, giverOf(sender, self));
          const taken = await step(
            ingestKeyDist(putKey, people, bytes).catch((error) => {
              // Fails if a valid key couldn't be stored, for example on a locked phone, so that its
              // message is tried again.
              if (isAllowed && !hasCode(error, 'ERR_GROUP_KEY_CONFLICT')) throw error;
              logFailure('[relay-service] GroupKeyDist 拒收:')(error);
            }),
          );
          if (!taken) return;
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
          const isOwner = bodyOf(group.ownerDid) === bodyOf(self);
          if (isOwner && (await step(isKeyDisputed(self, groupId, keyEpoch)))) {
            await step(recovery.settleDispute(session, groupId));
          } else recoveries.clearKeyRecovery(groupId);
          recoveries.allowNext(self, groupId, keyEpoch);
          await step(requests.noteReceived(session, groupId, keyEpoch));
          const isHearsay = !isByOwner && bodyOf(sender) !== bodyOf(self);
          if (isHearsay && former.length === 0) {
            // The key may be false, so others are asked for it too.
            const failed = logFailure('[relay-service] nobody else asked for a key:');
            recovery.recoverMissingGroupKey(groupId, keyEpoch).catch(failed);
          }
          followUp(session, groupId, entry);
        },
      );
    },

    forgetFollowUps: (): void => followUps.clear(),
  };
}

const giverOf = (sender: Did, self: Did): string =>
  bodyOf(sender) === bodyOf(self) ? OWN_DEVICE : bodyOf(sender);

/** Decodes a message that hands out a group's key. Null for damaged bytes. */
function decode(bytes: Uint8Array): KeyDistFrame | null {
  try {
    const frame = decodeKeyDistFrame(bytes);
    const isWhole = /^[0-9a-f]{32}$/.test(frame.groupId) && frame.key.length === KEY_LENGTH;
    return isWhole ? frame : null;
  } catch {
    return null;
  }
}
