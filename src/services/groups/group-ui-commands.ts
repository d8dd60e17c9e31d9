import { GROUP_KEY_STEP } from '@/core/build-config';
import type { Did } from '@/lib/did';
import { CodedError, hasCode, logFailure, messageOf } from '@/lib/errors';
import { relayService } from '@/services/relay/relay-service';
import { endPrivateLink } from './invites/group-invite-loader';
import * as normalGroups from './normal/normal-group-service';

interface GroupUiCommandPorts {
  groups: Pick<
    typeof normalGroups,
    'addGroupMembers' | 'resolveGroupApplication' | 'removeGroupMember'
  >;
  relay: Pick<
    typeof relayService,
    'admitMembers' | 'distributeGroupKey' | 'kickAndRotatePrivacyGroup' | 'rotateGroupKeyAfterKick'
  >;
  endPrivateLink: typeof endPrivateLink;
  /**
   * A build setting for all groups: whether members derive the next key by themselves when somebody
   * joins.
   */
  keyStep(): boolean;
}

/**
 * What an owner does with the members of a group. Each command also brings the group's key up to
 * date. New members get their keys in the background. Those who can't be reached are sent them
 * later.
 */
export function createGroupUiCommands({
  groups,
  relay,
  endPrivateLink,
  keyStep,
}: GroupUiCommandPorts) {
  const inBackground = (task: Promise<void>): void => {
    task.catch(logFailure('[group-key] 新成员的群钥发放失败:'));
  };

  return {
    async addMembers(groupId: string, dids: readonly Did[]): Promise<void> {
      const { added, announcement, failure } = await groups.addGroupMembers(groupId, dids);
      // If only the store's answer got lost, the next one is a member, too. `admitMembers` asks the
      // store before it sends them a key.
      const perhapsAdded = dids.slice(added.length, added.length + 1);
      const newcomers = [
        ...added.map(({ did, epoch }) => ({
          did,
          membership: { ...ADDED, groupId, memberRef: did, joinedEpoch: epoch },
        })),
        ...perhapsAdded.map((did) => ({ did })),
      ];
      inBackground(
        keyStep()
          ? relay.admitMembers(groupId, newcomers, announcement ?? undefined)
          : relay.distributeGroupKey(
              groupId,
              added.map(({ did }) => did),
            ),
      );
      if (failure) throw failure;
    },

    async resolveApplication(groupId: string, applicant: Did, approve: boolean): Promise<void> {
      const { announcement } = await groups.resolveGroupApplication(groupId, applicant, approve);
      if (!approve) return;
      inBackground(
        keyStep()
          ? relay.admitMembers(groupId, [{ did: applicant }], announcement ?? undefined)
          : relay.distributeGroupKey(groupId, [applicant]),
      );
    },

    /**
     * Resolves after the remaining members were sent a new key. Whoever can't be reached is sent it
     * later.
     */
    async removeMember(groupId: string, member: Did): Promise<void> {
      const epoch = await groups.removeGroupMember(groupId, member);
      await relay.rotateGroupKeyAfterKick(groupId, epoch, member);
    },

    /**
     * Removes a member of a private group, who is known by `signPub`. The group's link is replaced,
     * because nobody would notice if that person came back by it. That comes first: if the app ends
     * in between, the member is still there, and can be removed again. Fails with the code
     * `ERR_ONLY_LINK_ENDED` if only that was done.
     */
    async removePrivateMember(
      group: Parameters<typeof endPrivateLink>[0],
      signPub: string,
    ): Promise<void> {
      await endPrivateLink(group);
      await relay.kickAndRotatePrivacyGroup(group.groupId, signPub).catch((error) => {
        // The member is removed, and only the group's new key is missing.
        if (hasCode(error, 'ERR_GROUP_KEY_OWED')) throw error;
        throw new CodedError('ERR_ONLY_LINK_ENDED', messageOf(error));
      });
    },
  };
}

const ADDED = { role: 'member', status: 'active', source: 'owner-add', muteUntil: 0 } as const;

export const { addMembers, resolveApplication, removeMember, removePrivateMember } =
  createGroupUiCommands({
    groups: normalGroups,
    relay: relayService,
    endPrivateLink,
    keyStep: () => GROUP_KEY_STEP,
  });
