import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { createSharedRuns } from '@/lib/shared-runs';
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
   * Members who may not know of the group yet, and the last message that brought each of them a key.
   * Undefined if none was sent, if it was lost, or if the group has had a newer key since.
   */
  const newcomers = new Map<string, SentMessage | undefined>();
  const followUps = createSharedRuns<void>();
  /** The store is asked about one newcomer at a time, because a new group may have hundreds. */
  const inTurn = createQueue();

  async function check(session: DeviceSession, groupId: string, member: Did): Promise<void> {
    const name = nameOf(groupId, member);
    // Nobody is asked about an identity that is no longer in use. Its keys stay owed.
    if (!account.sameAccount(session)) return void newcomers.delete(name);
    const message = newcomers.get(name);
    const isLost = !message || (await isMessageLost(session, member, message));
    if (newcomers.get(name) !== message) return;
    if (isLost) return giveAgain(session, groupId, member);
    newcomers.delete(name);
    await settleOwedAdmission(session.did, groupId, member);
  }

  async function followUp(session: DeviceSession, groupId: string, member: Did): Promise<void> {
    const name = nameOf(groupId, member);
    let isChecked = false;
    for (let checks = 0; checks < MOST_CHECKS && newcomers.has(name); checks += 1) {
      await pause(STORED_WITHIN_MS * PAUSES_GROW_BY ** checks);
      const checking = inTurn(() => check(session, groupId, member)).then(() => true);
      isChecked = !!(await checking.catch(logFailure('[group-key] first key not checked:')));
    }
    // If the store hasn't answered, the key stays owed, and is sent again at the next occasion.
    if (isChecked && newcomers.get(name)) await settleOwedAdmission(session.did, groupId, member);
    newcomers.delete(name);
  }

  return {
    /** Notes that members may not know of the group yet, and are about to be sent its key. */
    noteNewcomers(groupId: string, members: readonly (Did | DidHex)[]): void {
      for (const member of members) newcomers.set(nameOf(groupId, member), undefined);
    },

    /** Whether a newcomer was sent a key that hasn't been found lost. */
    isSent: (groupId: string, member: DidHex): boolean => !!newcomers.get(nameOf(groupId, member)),

    /**
     * Notes that the relay has accepted a member's key, which is then no longer owed. A newcomer's
     * key stays owed until a later check has shown that it has arrived.
     */
    async noteGiven(
      session: DeviceSession,
      groupId: string,
      member: Did,
      message: SentMessage | null,
    ): Promise<void> {
      const name = nameOf(groupId, member);
      if (!message || !newcomers.has(name)) {
        return settleOwedAdmission(session.did, groupId, member);
      }
      newcomers.set(name, message);
      void followUps.run(name, () => followUp(session, groupId, member));
    },
  };
}

const nameOf = (groupId: string, member: Did | DidHex): string => `${groupId}/${bodyOf(member)}`;
