import { GROUP_KEY_STEP } from '@/core/build-config';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { announcementKeyToShare } from '@/services/groups/announcements/announcement-reader';
import { putSteppedKeys } from '@/services/groups/keys/doubtful-keys';
import { chainPosition } from '@/services/groups/keys/group-key-chain';
import { encodeKeyDistFrame } from '@/services/groups/keys/group-key-frames';
import { type ServedMember, serveGroupKey } from '@/services/groups/keys/group-key-serving';
import { currentGroupKey, heldGroupKeys } from '@/services/groups/keys/group-keyring';
import {
  noteOwedAdmissions,
  owedAdmissions,
  settleOwedAdmission,
} from '@/services/groups/keys/owed-admissions';
import { settleOwedRotation } from '@/services/groups/keys/owed-rotation';
import { getMembership } from '@/services/groups/requests/group-requests';
import { cachedGroupMembers, listMembers } from '@/services/groups/requests/group-roster';
import type { GroupMember, GroupMembership } from '@/services/groups/requests/group-types';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { GroupMessageDoors } from '@/services/relay/groups/keys/group-key-flows';
import { MSG_TYPE } from '@/services/wire/message-types';

/**
 * The own other devices find the key among what goes to the first members. With a copy of each, some
 * removals in a large group would take them further than their session reaches.
 */
const OWN_COPIES = 5;
/** Until the next start. Large groups have members who use no device any more. */
const MOST_TRIES = 5;

const OWN_GROUP = { isPrivacy: false, isOwner: true };

interface ServingOptions {
  known?: GroupMembership | undefined;
  onlyEpoch?: number | undefined;
  /** The own other devices have it already. */
  peerOnly?: boolean;
}

interface Newcomer {
  did: Did;
  /** Spares the question to the store. */
  membership?: GroupMembership | undefined;
}

export type KeyGiving = ReturnType<typeof createKeyGiving>;

/** Hands keys of normal groups to their members, each of whom gets a message of their own. */
export function createKeyGiving(
  {
    account,
    announcements,
    groupStore,
    sendPlaintext,
  }: Pick<GroupFlowPorts, 'account' | 'announcements' | 'groupStore' | 'sendPlaintext'>,
  {
    broadcastGroupSystem,
    sendOwedLines,
  }: Pick<GroupMessageDoors, 'broadcastGroupSystem' | 'sendOwedLines'>,
) {
  /** Groups whose members are being given a new key, and the latest. In a large one that takes minutes. */
  const inDistribution = new Map<string, symbol>();
  const makingUp = createSharedRuns<void>();
  /** By group and member who is owed a key. */
  const tries = new Map<string, number>();

  const send = (did: Did, frame: Uint8Array, peerOnly = false) =>
    sendPlaintext(did, frame, { messageType: MSG_TYPE.GROUP_KEY_DIST, peerOnly });

  /** The own DID stands for the identity's other devices. Gives how many have got the key. */
  async function giveCurrentKey(
    session: DeviceSession,
    groupId: string,
    members: readonly Did[],
  ): Promise<number> {
    const current = await currentGroupKey(session.did, groupId);
    if (!current) {
      console.warn(`[relay-service] distributeGroupKey:本地无群钥 group=${groupId.slice(0, 8)}`);
      return 0;
    }
    const frame = encodeKeyDistFrame({ groupId, ...current });
    const distribution = inDistribution.get(groupId);
    let given = 0;
    for (const [index, did] of members.entries()) {
      if (!account.sameAccount(session)) break;
      await send(did, frame, index >= OWN_COPIES).then(
        (sent) => {
          // The identity may have no other devices.
          if (sent) given += 1;
          // Since another removal, each is owed the key that came with it.
          const isLatest = inDistribution.get(groupId) === distribution;
          return isLatest ? settleOwedAdmission(session.did, groupId, did) : undefined;
        },
        logFailure('[relay-service] 群钥发送失败', { member: did }),
      );
    }
    return given;
  }

  /** Gives how many keys were sent. */
  async function giveTo(
    session: DeviceSession,
    groupId: string,
    members: readonly GroupMember[],
  ): Promise<number> {
    const { keyEpoch = 0 } = (await currentGroupKey(session.did, groupId)) ?? {};
    // After an interruption others may have joined since the key was drawn. Theirs follows from it.
    const isNewcomer = ({ joinedEpoch }: GroupMember): boolean =>
      GROUP_KEY_STEP && joinedEpoch > chainPosition('normal', keyEpoch);
    const former = members.filter((member) => !isNewcomer(member));
    let given = await giveCurrentKey(session, groupId, former.map(didOf));
    for (const did of members.filter(isNewcomer).map(didOf)) {
      given += await serve(session, groupId, did);
    }
    return given;
  }

  /** After a removal everybody else gets the key that shuts the former member out. */
  async function giveNewKey(session: DeviceSession, groupId: string, removed?: Did): Promise<void> {
    const distribution = Symbol(groupId);
    inDistribution.set(groupId, distribution);
    // Whoever has left may still stand in the list of this device.
    const roster = await listMembers(groupId).catch(() => groupStore.getGroupMembers(groupId));
    const members = roster.filter(
      ({ status, memberRef }) =>
        status === 'active' && (!removed || bodyOf(memberRef) !== bodyOf(removed)),
    );
    const others = members.map(didOf).filter((did) => bodyOf(did) !== bodyOf(session.did));
    // The app may end or lose its line, and who doesn't know of the key has no reason to ask.
    await noteOwedAdmissions(session.did, groupId, others);
    // This list may still have whoever was removed since, and the next one is without them.
    if (inDistribution.get(groupId) !== distribution) return;
    const given = await giveTo(session, groupId, members).finally(() => {
      if (inDistribution.get(groupId) === distribution) inDistribution.delete(groupId);
    });
    // With none given, the relay is out of reach, and it is tried again.
    if (given > 0 || others.length === 0) await settleOwedRotation(session.did, groupId);
  }

  /** Those that a member may have. Gives how many were sent. */
  async function serve(
    session: DeviceSession,
    groupId: string,
    requester: Did,
    { known, onlyEpoch, peerOnly }: ServingOptions = {},
  ): Promise<number> {
    const { did: self } = session;
    const { sent } = await serveGroupKey(
      {
        selfDid: () => (account.sameAccount(session) ? self : null),
        heldKeys: () => heldGroupKeys(self, groupId),
        putKeys(_, keys) {
          const isOwner = groupStore.getMyGroup(groupId)?.role === 'owner';
          return putSteppedKeys(self, groupId, keys, isOwner);
        },
        members: () => cachedGroupMembers(groupId, self),
        async membership() {
          const membership = await getMembership(groupId, requester);
          return membership && servedAs(membership);
        },
        async sendKey(_, did, { epoch: keyEpoch, key }) {
          if (!account.sameAccount(session)) throw new Error('group key account changed');
          const announcement = (await announcementKeyToShare(self, groupId)) ?? undefined;
          await send(did, encodeKeyDistFrame({ groupId, keyEpoch, key, announcement }), peerOnly);
        },
      },
      { kind: 'normal', groupId, requester, known: known && servedAs(known), onlyEpoch },
    );
    if (sent === 0) return 0;
    console.log(`[relay-service] 已发群钥 group=${groupId.slice(0, 8)} 数=${sent}`);
    await settleOwedAdmission(self, groupId, requester);
    return sent;
  }

  async function giveOwedKeys(session: DeviceSession, groupId: string): Promise<void> {
    const owed = await owedAdmissions(session.did, groupId);
    if (owed.length === 0) return;
    const members = await listMembers(groupId);
    await announcements.readyAnnouncement(session.did, groupId, OWN_GROUP);
    for (const [index, did] of owed.entries()) {
      if (!account.sameAccount(session)) return;
      const tried = tries.get(`${groupId}/${did}`) ?? 0;
      if (tried >= MOST_TRIES) continue;
      tries.set(`${groupId}/${did}`, tried + 1);
      const known = members.find(({ memberRef }) => bodyOf(memberRef) === did);
      if (known?.status !== 'active') await settleOwedAdmission(session.did, groupId, did);
      else if (GROUP_KEY_STEP) {
        // Not as `known`: with many, they may have been removed by now, and the newest key be too new.
        await serve(session, groupId, known.memberRef, { peerOnly: index >= OWN_COPIES });
      } else if ((await getMembership(groupId, known.memberRef))?.status === 'active') {
        await giveCurrentKey(session, groupId, [known.memberRef]);
      }
    }
  }

  /**
   * Makes up for what an interruption kept from the members, or the want of a key: the keys of those who
   * were let in, and then the lines that tell of them.
   */
  async function giveWhatIsOwed(session: DeviceSession, groupId: string): Promise<void> {
    if (!inDistribution.has(groupId)) {
      await makingUp.run(`${session.did}/${groupId}`, () => giveOwedKeys(session, groupId));
    }
    if (account.sameAccount(session)) await sendOwedLines(groupId);
  }

  return {
    giveCurrentKey,
    giveNewKey,
    giveWhatIsOwed,
    serve,

    /** Never fails: whoever misses the key will ask. */
    async distributeGroupKey(
      groupId: string,
      members: readonly Did[],
      includeOwn = false,
    ): Promise<void> {
      const session = account.session();
      if (!session) return console.warn('[relay-service] distributeGroupKey:relay 未启动,跳过');
      const others = members.filter((did) => includeOwn || bodyOf(did) !== bodyOf(session.did));
      await giveCurrentKey(session, groupId, others);
    },

    /** The line comes last, when the newcomers can read it. */
    async admitMembers(
      groupId: string,
      newcomers: readonly Newcomer[],
      systemLine?: string,
    ): Promise<void> {
      const session = account.session();
      if (session) {
        await announcements.readyAnnouncement(session.did, groupId, OWN_GROUP);
        for (const { did, membership: known } of newcomers) {
          await serve(session, groupId, did, { known });
        }
      }
      if (systemLine) await broadcastGroupSystem(groupId, systemLine);
    },
  };
}

const didOf = ({ memberRef }: GroupMember): Did => memberRef;

const servedAs = ({ status, joinedEpoch, source }: GroupMembership): ServedMember => ({
  active: status === 'active',
  joinedEpoch,
  source,
});
