import { GROUP_REKEY_FALLBACK_MS } from '@/core/build-config';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { encodeKeyReqFrame } from '@/services/groups/keys/group-key-frames';
import { traceKey } from '@/services/groups/keys/key-trace';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { MSG_TYPE } from '@/services/wire/message-types';
import { createKeyRequestRounds } from './key-request-rounds';

/**
 * How long a newcomer waits for the group's key from the owner before asking the members for it. An
 * owner who is online has answered by then.
 */
export const OWNER_ANSWERS_MS = 3000;
/** How many members are asked for a key first, besides the owner. */
const MEMBERS_ASKED = 5;

interface Wanted {
  owner: Did;
  /**
   * Which key is asked for: the group's newest, with its epoch ("current:7"), or that of a certain
   * epoch ("7"). A person who was asked for the same one isn't asked again for a while.
   */
  kind: string;
  isHeld(): Promise<boolean>;
  /**
   * Set if this device has a key that may be false, because the group's owner hasn't confirmed it.
   */
  isUnconfirmed?: boolean;
  /** The epoch whose key is missing. Without one, the current key is meant. */
  epoch?: number;
}

export type KeyRequests = ReturnType<typeof createKeyRequests>;

/** Asks members of normal groups for keys. */
export function createKeyRequests({
  account,
  groupStore,
  sendPlaintext,
}: Pick<GroupFlowPorts, 'account' | 'groupStore' | 'sendPlaintext'>) {
  const rounds = createKeyRequestRounds();

  /** The name under which this device remembers whom it has asked for the group's keys. */
  const requesterOf = ({ did, deviceId }: DeviceSession, groupId: string): string =>
    `${did}/${deviceId}/${groupId}`;

  /** Asks one person for a group's key. Returns whether the request was sent. */
  async function ask(
    session: DeviceSession,
    groupId: string,
    target: Did,
    epoch?: number,
  ): Promise<boolean> {
    if (!account.sameAccount(session)) return false;
    // A failure is only logged as information, because some members no longer have any device. If
    // the relay refuses the message, `sendPlaintext` logs a warning itself.
    const sent = await sendPlaintext(target, encodeKeyReqFrame(groupId, epoch), {
      messageType: MSG_TYPE.GROUP_KEY_REQ,
    }).catch((error) => console.info('[relay-service] 补钥请求发送失败:', messageOf(error)));
    if (!sent) return false;
    const about = { group: groupId.slice(0, 8), epoch: epoch ?? 'current', target, seq: sent.seq };
    console.log('[relay-service] 已请求补钥', about);
    traceKey('asked', groupId, { epoch });
    return true;
  }

  return {
    /**
     * Asks the group's owner, the user's other devices and some of the members for a key. Returns
     * false if nobody was asked.
     */
    askMembers(
      session: DeviceSession,
      groupId: string,
      { owner, kind, isHeld, isUnconfirmed, epoch }: Wanted,
    ): Promise<boolean> {
      const { did: self } = session;
      const members = groupStore
        .getGroupMembers(groupId)
        .filter(
          ({ status, memberRef }) => status === 'active' && bodyOf(memberRef) !== bodyOf(self),
        )
        .map(({ memberRef }) => memberRef);
      const isOwn = bodyOf(owner) === bodyOf(self);
      return rounds.round(requesterOf(session, groupId), {
        kind,
        targets: [owner, self, ...members.slice(0, MEMBERS_ASKED)],
        // The group's other members are asked only if nobody in `targets` answers. If this device
        // has a key already, they aren't asked at all: a member could make everybody ask everybody
        // by writing texts that nobody can decrypt.
        others: isUnconfirmed ? [] : members.slice(MEMBERS_ASKED),
        isWanted: async () =>
          account.sameAccount(session) &&
          account.isConnected() &&
          groupStore.getMyGroup(groupId) !== undefined &&
          !(await isHeld()),
        send: (target) => ask(session, groupId, target, epoch),
        ...(epoch === undefined && isOwn && { longestDelayMs: GROUP_REKEY_FALLBACK_MS / 2 }),
      });
    },

    /**
     * Asks the owner for the group's key, because this user has just joined. Other members may not
     * know of that yet.
     */
    async askOwner(session: DeviceSession, groupId: string, owner?: Did): Promise<void> {
      await rounds.rejoined(requesterOf(session, groupId));
      if (!owner) return;
      await rounds.round(requesterOf(session, groupId), {
        kind: 'current:join',
        targets: [owner],
        firstDelayMs: OWNER_ANSWERS_MS,
        isWanted: async () => account.sameAccount(session),
        send: (target) => ask(session, groupId, target),
      });
    },

    /** Notes that a key has arrived, and forgets which members were asked for it. Never fails. */
    noteReceived: (session: DeviceSession, groupId: string, epoch: number): Promise<void> =>
      rounds
        .received(requesterOf(session, groupId), epoch)
        .catch(logFailure('[relay-service] clear group key request failed:')),
  };
}
