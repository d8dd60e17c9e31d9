import { bytesToHex } from '@noble/hashes/utils.js';
import { GROUP_KEY_STEP } from '@/core/build-config';
import { t } from '@/i18n/i18n';
import { bodyOf, canonicalDid, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { chainPosition, isSteppedTo } from '@/services/groups/keys/group-key-chain';
import { decodeKeyReqFrame } from '@/services/groups/keys/group-key-frames';
import { joinEpochsOf } from '@/services/groups/keys/group-key-serving';
import { currentGroupKey } from '@/services/groups/keys/group-keyring';
import { noteOwedAdmissions } from '@/services/groups/keys/owed-admissions';
import { noteOwedRotation } from '@/services/groups/keys/owed-rotation';
import { hasAnnouncedJoin, markAnnouncedJoin } from '@/services/groups/normal/announced-joins';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { checkGroupMember, getMembership } from '@/services/groups/requests/group-requests';
import { listMembers } from '@/services/groups/requests/group-roster';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { linesIn } from '@/services/relay/groups/inbound/told-lines';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import { b64ToHex } from '@/services/store/bytes';
import { storeListDevices } from '@/services/store/device-roster';
import type { KeyGiving } from './key-giving';
import type { KeyRecovery } from './key-recovery';

const LINK_SOURCES = ['invite-v2', 'invite'];

interface KeyAnswersPorts
  extends Pick<
    GroupFlowPorts,
    'account' | 'announcements' | 'chats' | 'groupStore' | 'lookUpNameForOthers'
  > {
  broadcastGroupSystem(groupId: string, line: string): Promise<void>;
  giving: Pick<KeyGiving, 'serve' | 'giveCurrentKey'>;
  recoveries: Pick<KeyRecoveries, 'allowNext'>;
  recovery: Pick<KeyRecovery, 'recoverMissingGroupKey' | 'replaceHearsay'>;
}

/** Answers members of normal groups who ask for keys. */
export function createKeyAnswers(ports: KeyAnswersPorts) {
  const { account, groupStore, giving, recovery } = ports;

  const isOwner = (groupId: string): boolean => groupStore.getMyGroup(groupId)?.role === 'owner';

  /**
   * Sends a member the keys that they have asked for and may have. Returns whether any key was
   * sent.
   */
  async function answer(
    session: DeviceSession,
    groupId: string,
    requester: Did,
    onlyEpoch?: number,
  ): Promise<boolean> {
    if (!GROUP_KEY_STEP) {
      const group = groupId.slice(0, 8);
      const membership = await checkGroupMember(groupId, requester).catch(
        logFailure('[relay-service] 补钥请求者核对失败', { group }),
      );
      if (membership?.isMember) {
        return (await giving.giveCurrentKey(session, groupId, [requester])) > 0;
      }
      console.warn(`[relay-service] 补钥请求者非成员,拒 group=${group}`);
      return false;
    }
    if (onlyEpoch === undefined) {
      const role = { isPrivacy: false, isOwner: isOwner(groupId) };
      await ports.announcements.readyAnnouncement(session.did, groupId, role);
    }
    return (await giving.serve(session, groupId, requester, { onlyEpoch })) > 0;
  }

  /**
   * Whether the owner can't derive the key that the member needs, and has no other device that may
   * have it. To derive it, the owner must find a join in the member list for each epoch since the
   * owner's newest key. The list only shows the latest join of each member.
   */
  async function isStuck({ did: self, deviceId }: DeviceSession, groupId: string, member: Did) {
    const { status, joinedEpoch = 0 } = (await getMembership(groupId, member)) ?? {};
    const held = chainPosition('normal', (await currentGroupKey(self, groupId))?.keyEpoch ?? 0);
    if (!GROUP_KEY_STEP || status !== 'active' || joinedEpoch <= held) return false;
    if (isSteppedTo(held, joinedEpoch, joinEpochsOf(await listMembers(groupId)))) return false;
    const devices = await storeListDevices(self);
    return devices.every((device) => device.revoked || b64ToHex(device.deviceId) === deviceId);
  }

  /**
   * Tells the group that somebody has joined by a link. The owner does that when the newcomer asks
   * for the key.
   */
  async function announceJoin(session: DeviceSession, groupId: string, member: Did) {
    const { did: self } = session;
    if (!isOwner(groupId) || bodyOf(member) === bodyOf(self)) return;
    if (await hasAnnouncedJoin(self, groupId, member)) return;
    // Looks up whether and how the member has joined, because not only newcomers ask for the key.
    // Members who have lost it do, and so do people who don't know yet that they were removed.
    const membership = await getMembership(groupId, member);
    if (membership?.status !== 'active' || !LINK_SOURCES.includes(membership.source ?? '')) return;
    if (!account.sameAccount(session)) return;
    // Updates the member list at once, because the invitation in the chat shows whether its
    // receiver has joined.
    groupStore.upsertGroupMember(membership);
    if (!(await markAnnouncedJoin(self, groupId, member))) return;
    const who = await ports.lookUpNameForOthers(member);
    const line = t('{who} 通过邀请链接加入群组', { who });
    // Another phone of the owner may already have announced the newcomer. Then the chat contains
    // `line`, and no later line says that the newcomer was removed.
    const lines = linesIn(ports.chats, groupId).map(({ text }) => text);
    const removal = t('群主移除了 {label}', { label: who });
    const isTold = lines.lastIndexOf(line) > lines.lastIndexOf(removal);
    if (!isTold) await ports.broadcastGroupSystem(groupId, line);
  }

  return async function onGroupKeyReq(sender: Uint8Array, frame: Uint8Array): Promise<void> {
    const session = account.session();
    const { groupId, epoch } = decodeKeyReqFrame(frame);
    if (!session || !(await currentGroupKey(session.did, groupId))) return;
    // Nobody gets an answer about a private group here. Its members ask on the group's topic.
    // Somebody who asks this user directly wants to find out whether this user belongs to the
    // group.
    if (await getGk(session.did, groupId)) return;
    const requester = canonicalDid(bytesToHex(sender));
    const isAnswered = await answer(session, groupId, requester, epoch);
    if (!account.sameAccount(session)) return;
    if (isOwner(groupId) && (isAnswered || epoch !== undefined)) {
      // Checks that this device has the group's newest key, and makes a new one if nobody has it:
      // another device of the owner may have been interrupted after removing a member.
      const log = logFailure('[group-key] own key not checked:');
      recovery.recoverMissingGroupKey(groupId).catch(log);
    }
    if (epoch !== undefined) return;
    if (!isAnswered && isOwner(groupId)) {
      // The requester didn't get the group's key, and is noted to get it later if still a member.
      // The relay may be out of reach, or the owner was interrupted after removing a member, before
      // the group had a new key.
      await noteOwedAdmissions(session.did, groupId, [requester]);
      await recovery.replaceHearsay(session, groupId);
      const isNewKeyNeeded = await isStuck(session, groupId, requester).catch(
        logFailure('[relay-service] 新成员群钥核对失败:'),
      );
      if (isNewKeyNeeded) {
        await noteOwedRotation(session.did, groupId);
        // Ends the pause after the last search for the group's key, because that search didn't know
        // yet that a new key is needed.
        ports.recoveries.allowNext(session.did, groupId);
        await recovery.recoverMissingGroupKey(groupId);
      }
      // A search that was already running doesn't know yet that a new key is needed, and the call
      // above only joined it. This one then begins the search that knows.
      await recovery.recoverMissingGroupKey(groupId);
    }
    await announceJoin(session, groupId, requester).catch(
      logFailure('[relay-service] 入群播报失败:'),
    );
  };
}
