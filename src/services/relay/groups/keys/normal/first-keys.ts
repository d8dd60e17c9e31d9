import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { pause } from '@/lib/wait';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { settleOwedAdmission } from '@/services/groups/keys/owed-admissions';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { SentMessage } from '@/services/relay/plaintext-sender';
import { STORED_WITHIN_MS } from '@/services/relay/sync/missing-messages';

/**
 * How often this device checks whether a key has arrived, with longer and longer pauses of some ten
 * minutes in total. After that it counts as received, because a store might never show a sender's
 * own messages.
 */
const MOST_CHECKS = 5;
const PAUSES_GROW_BY = 3;

/**
 * Newcomers learn only by a group's key that they are in the group, so they can't ask for a key that
 * a relay has accepted and lost. It stays owed until it has certainly arrived:
 *
 *     key sent ──> a moment later, the store has it ── no longer owed
 *         └──────> the store lacks it ──────────────── sent again, and checked after a longer pause
 */
export function createFirstKeys(
  { account, isMessageLost }: Pick<GroupFlowPorts, 'account' | 'isMessageLost'>,
  giveAgain: (session: DeviceSession, groupId: string, member: Did) => Promise<void>,
) {
  /**
   * The last message that brought a key to each newcomer whose keys are being checked. Undefined if
   * it was lost, or if the group has had a newer key since.
   */
  const sent = new Map<string, SentMessage | undefined>();
  /** The store is asked about one newcomer at a time, because a new group may have hundreds. */
  const inTurn = createQueue();

  async function check(session: DeviceSession, groupId: string, member: Did): Promise<void> {
    const name = nameOf(groupId, member);
    const message = sent.get(name);
    const isLost = !message || (await isMessageLost(session, member, message));
    if (!account.sameAccount(session)) return void sent.delete(name);
    if (sent.get(name) !== message) return;
    if (isLost) {
      sent.set(name, undefined);
      await giveAgain(session, groupId, member);
    } else {
      sent.delete(name);
      await settleOwedAdmission(session.did, groupId, member);
    }
  }

  async function followUp(session: DeviceSession, groupId: string, member: Did): Promise<void> {
    const name = nameOf(groupId, member);
    let isChecked = false;
    for (let checks = 0; checks < MOST_CHECKS && sent.has(name); checks += 1) {
      await pause(STORED_WITHIN_MS * PAUSES_GROW_BY ** checks);
      const checking = inTurn(() => check(session, groupId, member)).then(() => true);
      isChecked = !!(await checking.catch(logFailure('[group-key] first key not checked:')));
    }
    // If the store hasn't answered, the key stays owed, and is sent again at the next occasion.
    if (isChecked && sent.get(name)) await settleOwedAdmission(session.did, groupId, member);
    sent.delete(name);
  }

  return {
    /** Whether a newcomer was sent a key that hasn't been found lost. */
    isSent: (groupId: string, member: DidHex): boolean => !!sent.get(nameOf(groupId, member)),

    /** Notes that the relay has accepted a newcomer's key, and checks later that it has arrived. */
    noteSent(session: DeviceSession, groupId: string, member: Did, message: SentMessage): void {
      const name = nameOf(groupId, member);
      const isFollowed = sent.has(name);
      sent.set(name, message);
      if (!isFollowed) void followUp(session, groupId, member);
    },

    /** Makes sure that a newcomer whose key is being checked also gets the group's next key. */
    expectNewKey(groupId: string, member: Did): void {
      const name = nameOf(groupId, member);
      if (sent.has(name)) sent.set(name, undefined);
    },
  };
}

const nameOf = (groupId: string, member: Did | DidHex): string => `${groupId}/${bodyOf(member)}`;
