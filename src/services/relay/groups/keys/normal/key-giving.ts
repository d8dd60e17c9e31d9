import { GROUP_KEY_STEP } from '@/core/build-config';
import { bodyOf, type Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { createSharedRuns } from '@/lib/shared-runs';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { announcementKeyToShare } from '@/services/groups/announcements/announcement-reader';
import { chainPosition } from '@/services/groups/keys/group-key-chain';
import { encodeKeyDistFrame } from '@/services/groups/keys/group-key-frames';
import { type ServedMember, serveGroupKey } from '@/services/groups/keys/group-key-serving';
import { currentGroupKey } from '@/services/groups/keys/group-keyring';
import { traceKey } from '@/services/groups/keys/key-trace';
import {
  noteOwedAdmissions,
  owedAdmissions,
  settleOwedAdmission,
} from '@/services/groups/keys/owed-admissions';
import { settleOwedRotation } from '@/services/groups/keys/owed-rotation';
import { keysToGive, putDerivedKeys } from '@/services/groups/keys/unconfirmed-keys';
import { getMembership } from '@/services/groups/requests/group-requests';
import { cachedGroupMembers, listMembers } from '@/services/groups/requests/group-roster';
import type { GroupMember, GroupMembership } from '@/services/groups/requests/group-types';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { GroupMessageDoors } from '@/services/relay/groups/keys/group-key-flows';
import type { SentMessage } from '@/services/relay/plaintext-sender';
import { MSG_TYPE } from '@/services/wire/message-types';
import { createFirstKeys } from './first-keys';

/**
 * How many key messages are also copied to the user's other devices. They need the key only once,
 * and a large group has too many messages to copy them all.
 */
const OWN_COPIES = 5;
/**
 * How often this device tries to send a key to a member who has no device, until the next start of
 * the app. In large groups, some members no longer use any.
 */
const MOST_TRIES = 5;

const OWN_GROUP = { isPrivacy: false, isOwner: true };

interface ServingOptions {
  known?: GroupMembership | undefined;
  onlyEpoch?: number | undefined;
  /** Whether the user's other devices get no copy, because they have the key already. */
  peerOnly?: boolean;
}

interface Newcomer {
  did: Did;
  /** The new member's record, if the caller has it. Otherwise it is fetched from the server. */
  membership?: GroupMembership | undefined;
}

export type KeyGiving = ReturnType<typeof createKeyGiving>;

/** Sends keys of normal groups to their members, with a message to each member. */
export function createKeyGiving(
  {
    account,
    announcements,
    groupStore,
    isMessageLost,
    sendPlaintext,
  }: Pick<
    GroupFlowPorts,
    'account' | 'announcements' | 'groupStore' | 'isMessageLost' | 'sendPlaintext'
  >,
  {
    broadcastGroupSystem,
    sendOwedLines,
  }: Pick<GroupMessageDoors, 'broadcastGroupSystem' | 'sendOwedLines'>,
) {
  /**
   * By group id, the distribution of a new key that is under way. In a large group it takes
   * minutes. If a member is removed meanwhile, the next distribution replaces it.
   */
  const inDistribution = new Map<string, symbol>();
  const makingUp = createSharedRuns<void>();
  /** Where looks for owed keys wait, by group id, while newcomers are sent their first key. */
  const inTurn = createKeyedQueue();
  /**
   * How often members had no device when they should get a key. The map's keys name the group and
   * the member.
   */
  const tries = new Map<string, number>();
  /**
   * The epochs that began when this device removed members. The map's keys are those of `tries`.
   */
  const removals = new Map<string, number>();
  const firstKeys = createFirstKeys({ account, isMessageLost }, giveOwedKey);

  const isOwner = (groupId: string): boolean => groupStore.getMyGroup(groupId)?.role === 'owner';

  async function send(groupId: string, did: Did, frame: Uint8Array, peerOnly = false) {
    const name = `${groupId}/${bodyOf(did)}`;
    const options = { messageType: MSG_TYPE.GROUP_KEY_DIST, peerOnly };
    const sent = await sendPlaintext(did, frame, options).catch((error) => {
      const hasNoDevice = hasCode(error, 'ERR_NO_DEVICES') || hasCode(error, 'ERR_DID_REVOKED');
      if (hasNoDevice) tries.set(name, (tries.get(name) ?? 0) + 1);
      throw error;
    });
    tries.delete(name);
    return sent;
  }

  /**
   * Sends the current key to the given members. The user's own DID stands for their other devices.
   * Returns how many members were sent the key.
   */
  async function giveCurrentKey(
    session: DeviceSession,
    groupId: string,
    members: readonly Did[],
  ): Promise<number> {
    const announcement = (await announcementKeyToShare(session.did, groupId)) ?? undefined;
    const current = (await keysToGive(session.did, groupId, isOwner(groupId))).at(-1);
    if (!current) {
      console.warn(`[relay-service] distributeGroupKey:本地无群钥 group=${groupId.slice(0, 8)}`);
      return 0;
    }
    const { epoch: keyEpoch, key } = current;
    const frame = encodeKeyDistFrame({ groupId, keyEpoch, key, announcement });
    const distribution = inDistribution.get(groupId);
    let given = 0;
    for (const [index, did] of members.entries()) {
      if (!account.sameAccount(session)) break;
      await send(groupId, did, frame, index >= OWN_COPIES).then(
        (sent) => {
          // No key was sent if the DID is the user's own and they have no other device.
          if (sent) given += 1;
          // The member has got the key, so it is no longer owed. But if another member was removed
          // meanwhile, everybody is owed the newer key.
          const isLatest = inDistribution.get(groupId) === distribution;
          return isLatest ? firstKeys.noteGiven(session, groupId, did, sent) : undefined;
        },
        logFailure('[relay-service] 群钥发送失败', { member: did }),
      );
    }
    traceKey('sent', groupId, { epoch: keyEpoch, members: given });
    return given;
  }

  /**
   * Sends each member the newest key that this device has. Members who joined after it was made get
   * a key that was derived from it. Returns how many keys were sent.
   */
  async function giveTo(
    session: DeviceSession,
    groupId: string,
    members: readonly GroupMember[],
  ): Promise<number> {
    const { keyEpoch = 0 } = (await currentGroupKey(session.did, groupId)) ?? {};
    // Whether a member has joined after this key was made. Newcomers get a key that is derived from
    // it.
    const isNewcomer = ({ joinedEpoch }: GroupMember): boolean =>
      GROUP_KEY_STEP && joinedEpoch > chainPosition('normal', keyEpoch);
    const former = members.filter((member) => !isNewcomer(member));
    let given = await giveCurrentKey(session, groupId, former.map(didOf));
    for (const did of members.filter(isNewcomer).map(didOf)) {
      given += await serve(session, groupId, did);
    }
    return given;
  }

  /**
   * Sends a new key to all members, for example after one was removed. That one doesn't get it, and
   * can't read on.
   */
  async function giveNewKey(session: DeviceSession, groupId: string, removed?: Did): Promise<void> {
    const distribution = Symbol(groupId);
    inDistribution.set(groupId, distribution);
    // The list on this device may still contain people who were removed. So if the server doesn't
    // send its own, this one only tells who has to get the key later.
    const listed = await listMembers(groupId).catch(logFailure('[group-key] no list of members:'));
    const roster = listed ?? groupStore.getGroupMembers(groupId);
    const owed = await owedAdmissions(session.did, groupId);
    const isWaiting = ({ memberRef }: GroupMember) => Number(owed.includes(bodyOf(memberRef)));
    // Those who have no key yet come first, because this may take minutes.
    const members = roster
      .filter(
        ({ status, memberRef }) =>
          status === 'active' && (!removed || bodyOf(memberRef) !== bodyOf(removed)),
      )
      .sort((a, b) => isWaiting(b) - isWaiting(a));
    const others = members.map(didOf).filter((did) => bodyOf(did) !== bodyOf(session.did));
    // Whoever is owed an earlier key may not know of the group yet.
    firstKeys.noteNewcomers(groupId, owed);
    // Notes who still has to get the key, because the app may end or lose its connection before all
    // have it. Members who don't know of the new key won't ask for it.
    await noteOwedAdmissions(session.did, groupId, others);
    // Newcomers are sent the announcement's key, too. After a restart, this device has to read the
    // announcement first.
    await announcements.readyAnnouncement(session.did, groupId, OWN_GROUP);
    // Stops if another removal has begun to send a newer key. The members who get the key here may
    // still include the person that it removes.
    if (inDistribution.get(groupId) !== distribution) return;
    const given = await giveTo(session, groupId, listed ? members : []).finally(() => {
      if (inDistribution.get(groupId) === distribution) inDistribution.delete(groupId);
    });
    // If nobody could be sent the key, the relay is probably out of reach. The note that members
    // need a new key then stays, and they are sent it later.
    if (given > 0 || (listed && others.length === 0)) {
      await settleOwedRotation(session.did, groupId);
    }
  }

  /** Sends a member the keys that they may have. Returns how many were sent. */
  async function serve(
    session: DeviceSession,
    groupId: string,
    requester: Did,
    { known, onlyEpoch, peerOnly }: ServingOptions = {},
  ): Promise<number> {
    const { did: self } = session;
    const isOwn = isOwner(groupId);
    let message: SentMessage | null = null;
    const { sent } = await serveGroupKey(
      {
        selfDid: () => (account.sameAccount(session) ? self : null),
        heldKeys: () => keysToGive(self, groupId, isOwn),
        putKeys: (_, keys) => putDerivedKeys(self, groupId, keys, isOwn),
        members: () => cachedGroupMembers(groupId, self),
        async membership() {
          const membership = await getMembership(groupId, requester);
          return membership && servedAs(membership);
        },
        async sendKey(_, did, { epoch: keyEpoch, key }) {
          if (!account.sameAccount(session)) throw new Error('group key account changed');
          const announcement = (await announcementKeyToShare(self, groupId)) ?? undefined;
          const frame = encodeKeyDistFrame({ groupId, keyEpoch, key, announcement });
          message = await send(groupId, did, frame, peerOnly);
        },
      },
      { kind: 'normal', groupId, requester, known: known && servedAs(known), onlyEpoch },
    );
    if (sent === 0) return 0;
    console.log(`[relay-service] 已发群钥 group=${groupId.slice(0, 8)} 数=${sent}`);
    traceKey('sent', groupId, { keys: sent });
    await firstKeys.noteGiven(session, groupId, requester, message);
    return sent;
  }

  /**
   * Sends a member a key that they missed, if they are still in the group. They may not know yet that
   * they are.
   */
  async function giveOwedKey(
    session: DeviceSession,
    groupId: string,
    member: Did,
    peerOnly = true,
  ): Promise<void> {
    firstKeys.noteNewcomers(groupId, [member]);
    // `serve` reads the member's record again. Giving keys to many members takes a while, and a
    // member who was removed since the list was read must not get the newest key.
    if (GROUP_KEY_STEP) await serve(session, groupId, member, { peerOnly });
    else if ((await getMembership(groupId, member))?.status === 'active') {
      await giveCurrentKey(session, groupId, [member]);
    }
  }

  async function giveFirstKeys(
    session: DeviceSession,
    groupId: string,
    newcomers: readonly Newcomer[],
  ): Promise<void> {
    const waiting = new Set(newcomers.map(({ did }) => did));
    // A look for owed keys may have begun before the store admitted the newcomers. It finds them in no
    // list of members, and forgets that they are owed a key. So they are noted again after it, unless
    // they were sent their key by then.
    void inTurn(groupId, () => noteOwedAdmissions(session.did, groupId, [...waiting]));
    await announcements.readyAnnouncement(session.did, groupId, OWN_GROUP);
    for (const { did, membership: known } of newcomers) {
      // This newcomer may have been removed while others got their key. Then there may be a newer key,
      // which is meant to keep them out. The store's lists can't tell, as they may lag behind.
      const removedEpoch = removals.get(`${groupId}/${bodyOf(did)}`) ?? 0;
      if (known && known.joinedEpoch < removedEpoch) {
        waiting.delete(did);
        continue;
      }
      firstKeys.noteNewcomers(groupId, [did]);
      if ((await serve(session, groupId, did, { known })) > 0) waiting.delete(did);
    }
  }

  /**
   * Has looks for owed keys wait until newcomers were sent their first key. It is owed until they have
   * it, so a look would send it a second time. `giving` itself has begun already, and waits for nobody.
   */
  function holdLooks(groupId: string, giving: Promise<unknown>): Promise<unknown> {
    void inTurn(groupId, () => giving);
    return giving;
  }

  async function giveOwedKeys(session: DeviceSession, groupId: string): Promise<void> {
    if (inDistribution.has(groupId) || !account.sameAccount(session)) return;
    const owed = await owedAdmissions(session.did, groupId);
    if (owed.every((did) => firstKeys.isSent(groupId, did))) return;
    const members = await listMembers(groupId);
    await announcements.readyAnnouncement(session.did, groupId, OWN_GROUP);
    for (const [index, did] of owed.entries()) {
      if (!account.sameAccount(session)) return;
      if (firstKeys.isSent(groupId, did)) continue;
      if ((tries.get(`${groupId}/${did}`) ?? 0) >= MOST_TRIES) continue;
      const known = members.find(({ memberRef }) => bodyOf(memberRef) === did);
      if (known?.status !== 'active') await settleOwedAdmission(session.did, groupId, did);
      else await giveOwedKey(session, groupId, known.memberRef, index >= OWN_COPIES);
    }
  }

  /**
   * Sends what members didn't get because this device was interrupted or lacked the group's key:
   * first that key, then the system lines.
   */
  async function giveWhatIsOwed(session: DeviceSession, groupId: string): Promise<void> {
    await makingUp.run(`${session.did}/${groupId}`, () =>
      inTurn(groupId, () => giveOwedKeys(session, groupId)),
    );
    if (account.sameAccount(session)) await sendOwedLines(groupId);
  }

  return {
    /** Whether this device is now sending a new key to all members. */
    isGivingNewKey: (groupId: string): boolean => inDistribution.has(groupId),
    /**
     * Notes a removal, so that a member who still waits for their first key isn't sent a newer one.
     * Call this before the newer key is made.
     */
    noteRemoval(groupId: string, member: Did, epoch: number): void {
      removals.set(`${groupId}/${bodyOf(member)}`, epoch);
    },
    giveCurrentKey,
    giveNewKey,
    giveWhatIsOwed,
    serve,

    /**
     * Whether members of this user's group still have to be sent a key, though none is being sent
     * now. Those who had no device don't count.
     */
    isAnybodyWaiting: ({ did: self }: DeviceSession, groupId: string): Promise<boolean> =>
      inTurn(groupId, async () => {
        if (!isOwner(groupId) || inDistribution.has(groupId)) return false;
        const owed = await owedAdmissions(self, groupId);
        return owed.some(
          (did) => !firstKeys.isSent(groupId, did) && !tries.has(`${groupId}/${did}`),
        );
      }),

    /**
     * Sends the group's current key to new members. Never fails: those who can't be reached are
     * sent it later. They don't know of the group yet, so they won't ask.
     */
    async distributeGroupKey(
      groupId: string,
      members: readonly Did[],
      includeOwn = false,
    ): Promise<void> {
      const session = account.session();
      if (!session) return console.warn('[relay-service] distributeGroupKey:relay 未启动,跳过');
      const others = members.filter((did) => includeOwn || bodyOf(did) !== bodyOf(session.did));
      firstKeys.noteNewcomers(groupId, others);
      await holdLooks(groupId, giveCurrentKey(session, groupId, others));
    },

    /**
     * Gives new members the group's key. The line that announces them is sent last, so that they
     * can read it.
     */
    async admitMembers(
      groupId: string,
      newcomers: readonly Newcomer[],
      systemLine?: string,
    ): Promise<void> {
      const session = account.session();
      if (session) await holdLooks(groupId, giveFirstKeys(session, groupId, newcomers));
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
