import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { createKeyRecoveries } from './key-recoveries';
import { createNormalKeyFlows } from './normal/normal-key-flows';
import { createPrivacyKeyFlows } from './privacy/privacy-key-flows';

/** What the keys of groups ask of their messages. */
export interface GroupMessageDoors {
  /** Follows the list of the own groups. */
  refreshGroupSubs(): void;
  /** False when it didn't run, or somebody else signed in meanwhile. */
  pullGroup(groupId: string): Promise<boolean>;
  /** Before the group goes from this device. Never fails. */
  readToEnd(groupId: string): Promise<void>;
  /** Never fails. */
  broadcastGroupSystem(groupId: string, line: string): Promise<void>;
  /** Those that an interruption or a missing key has kept from the members. Never fails. */
  sendOwedLines(groupId: string): Promise<void>;
}

export type GroupKeyFlows = ReturnType<typeof createGroupKeyFlows>;

/**
 * How keys of groups get from member to member. Each epoch of a group has its own:
 *
 *     somebody joins .......... it follows from the one before, so only the newcomer is given one
 *     somebody is removed ..... the owner draws it anew, and gives it to all that are left
 *     a device lacks one ...... it asks; as the owner's it draws a new one if nobody answers
 *
 * Without `GROUP_KEY_STEP` no key follows from another, and only the owner gives them.
 */
export function createGroupKeyFlows(ports: GroupFlowPorts, messages: GroupMessageDoors) {
  const recoveries = createKeyRecoveries(ports);
  const { forgetFollowUps, ...normal } = createNormalKeyFlows(ports, messages, recoveries);
  const { forgetPrivacyKeyState, ...privacy } = createPrivacyKeyFlows(ports, messages, recoveries);

  return {
    ...normal,
    ...privacy,
    /** The group is up to date again, or no longer the identity's. */
    clearKeyRecovery: recoveries.clearKeyRecovery,

    /** For the next identity. */
    clearKeyState(): void {
      recoveries.forgetAll();
      forgetFollowUps();
      forgetPrivacyKeyState();
    },
  };
}
