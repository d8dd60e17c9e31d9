import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { createKeyRecoveries } from './key-recoveries';
import { createNormalKeyFlows } from './normal/normal-key-flows';
import { createPrivacyKeyFlows } from './privacy/privacy-key-flows';

/** What the code for group keys needs from the code for group messages. */
export interface GroupMessageDoors {
  /**
   * Listens to a group's messages on the relay after the user has joined it, and stops after they
   * have left.
   */
  refreshGroupSubs(): void;
  /**
   * Fetches a group's new messages and its list of members. Fails if the store doesn't answer.
   * Returns false if the pull couldn't begin, or if another identity signed in meanwhile.
   */
  pullGroup(groupId: string): Promise<boolean>;
  /** Reads the group's last messages before the group is removed from this device. Never fails. */
  readToEnd(groupId: string): Promise<void>;
  /** Shows a system line in a group and sends it to the members. Never fails. */
  broadcastGroupSystem(groupId: string, line: string): Promise<void>;
  /**
   * Sends the system lines, for example "Ann has joined", that couldn't be sent earlier because of
   * an interruption or a missing key. Never fails.
   */
  sendOwedLines(groupId: string): Promise<void>;
}

export type GroupKeyFlows = ReturnType<typeof createGroupKeyFlows>;

/**
 * How keys of groups get from member to member. Each epoch of a group has its own key:
 *
 *     somebody joins .......... the key follows from the last one, so only the newcomer is given it
 *     somebody is removed ..... the owner makes a new key, and gives it to all remaining members
 *     a device lacks a key .... it asks; the owner's device makes a new one if nobody answers
 *
 * If the build setting `GROUP_KEY_STEP` is off, no key follows from another, and in private groups
 * only the owner gives keys.
 *
 * A device stores these entries for each group. After the user has left it, `forgetStay` deletes
 * those that haven't ended by themselves, except the last two:
 *
 *     groupkeys .................. the keys, and who votes for which if one may be false
 *     group-texts-unconfirmed .... own texts whose key may be false, until that is known
 *     group-removals ............. who was removed before this device got its newest key
 *     privacy-key-step ........... from which epoch on this device derives a private group's keys
 *     group-rotation ............. on the owner's device: a new key is due, until it is sent
 *     group-admissions ........... on the owner's device: who needs a key, until they have it
 *     gkrecover.since ............ since when the current key is missing, until it arrives or the user
 *                                  leaves
 *     gkrecover.requests ......... who was asked for keys, until these arrive or the user joins again
 */
export function createGroupKeyFlows(ports: GroupFlowPorts, messages: GroupMessageDoors) {
  const recoveries = createKeyRecoveries(ports);
  const { forgetFollowUps, ...normal } = createNormalKeyFlows(ports, messages, recoveries);
  const { forgetPrivacyKeyState, ...privacy } = createPrivacyKeyFlows(ports, messages, recoveries);

  return {
    ...normal,
    ...privacy,
    /**
     * Stops the search for a group's key, because the key is here or the user has left the group.
     */
    clearKeyRecovery: recoveries.clearKeyRecovery,

    /** Forgets which keys this device was looking for, because messaging stops. */
    clearKeyState(): void {
      recoveries.forgetAll();
      forgetFollowUps();
      forgetPrivacyKeyState();
    },
  };
}
