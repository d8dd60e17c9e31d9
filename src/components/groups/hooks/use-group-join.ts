import { router } from 'expo-router';
import { useEffect, useState } from 'react';
import { showJoinFailure } from '@/components/groups/show-join-failure';
import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { useFrontScreen } from '@/navigation/front-screen';
import type { MessageRowId } from '@/services/chat/chat-records';
import { isOpenTo } from '@/services/groups/invites/create-group-invite-join';
import { completeGroupInviteJoin } from '@/services/groups/invites/group-invite-join';
import {
  isInviteInvalidError,
  isInviteRevokedError,
} from '@/services/groups/invites/invite-errors';
import { applyToJoin } from '@/services/groups/normal/normal-group-service';
import { getGroup } from '@/services/groups/requests/group-requests';
import type { GroupRecord } from '@/services/groups/requests/group-types';
import { useAuth, useConversations } from '@/state/chats';
import { setGroupAvatarRef } from '@/state/group-avatars';
import {
  hasPendingInviteApplication,
  markInviteCardRevoked,
  submitInviteApplication,
  useInviteCardLocalStatus,
} from '@/state/invite-cards';
import { useGroup } from './use-group';

interface Invitation {
  /** Empty for a private group, which can only be found by its link. */
  groupId: string;
  ver: number;
  link?: string;
  /** The message that contained the invitation. */
  card?: MessageRowId;
}

type Finding = 'looking' | 'unreachable' | 'expired' | GroupRecord;

/**
 * Lets the user join a group, or ask its owner for permission:
 *
 *     looking --> unreachable --> looking
 *             --> expired
 *             --> found --- join ---------------> the group's conversation
 *                       --- apply --> waiting --> the same, once the owner has agreed
 */
export function useGroupJoin({ groupId, ver, link, card }: Invitation) {
  const { did } = useAuth();
  const { whenInFront } = useFrontScreen();
  const [finding, setFinding] = useState<Finding>(groupId ? 'looking' : 'expired');
  const [hasApplied, setApplied] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const isWaiting = useInviteCardLocalStatus(card) === 'pending' || hasApplied;
  const conversation = useConversations().find((one) => one.groupId === groupId);
  // Only set for a member. The conversation alone proves nothing, because it can outlive the
  // membership.
  const entered = useGroup(conversation).isMember ? conversation?.id : undefined;

  useEffect(() => {
    if (isWaiting && entered) whenInFront(() => openGroup(entered));
  }, [isWaiting, entered, whenInFront]);

  useEffect(() => {
    if (!groupId || finding !== 'looking') return;
    let isShown = true;

    async function look(): Promise<void> {
      const group = await getGroup(groupId, { foreground: true });
      const asksOwner = !!group?.confirmJoin && !group.dissolved;
      const isPending = asksOwner && !!did && (await hasPendingInviteApplication(did, groupId));
      if (!isShown) return;
      // Once the user has applied, the invite stays usable, even if a newer one has replaced it.
      const isUsable = isPending || isOpenTo(group, ver);
      setApplied(isPending);
      setFinding(group && isUsable ? group : 'expired');
      setGroupAvatarRef(groupId, group?.avatarRef);
      if (!isUsable) revokeCard(did, card);
    }

    look().catch((error) => {
      console.warn('[group-join] 获取群公开信息失败:', messageOf(error));
      if (isShown) setFinding('unreachable');
    });
    return () => {
      isShown = false;
    };
  }, [finding, groupId, ver, card, did]);

  /** Runs one request at a time and ignores further ones meanwhile. */
  async function attempt(work: () => Promise<void>): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    try {
      await work();
    } catch (error) {
      console.warn('[group-join] 入群或申请失败:', messageOf(error));
      if (isInviteInvalidError(error)) setFinding('expired');
      if (isInviteRevokedError(error)) revokeCard(did, card);
      showJoinFailure(error);
    }
    setBusy(false);
  }

  return {
    finding,
    isWaiting,
    isBusy,
    lookAgain: () => setFinding('looking'),

    join: (): Promise<void> =>
      attempt(async () => {
        const request = { groupId, ver, link, cardId: card, selfDid: did };
        const joined = await completeGroupInviteJoin(request);
        whenInFront(() => openGroup(joined));
      }),

    apply: (memo: string): Promise<void> =>
      attempt(async () => {
        await submitInviteApplication(did, groupId, card, () =>
          applyToJoin(groupId, ver, memo.trim() || undefined),
        );
        setApplied(true);
      }),
  };
}

const openGroup = (id: string): void => router.replace({ pathname: '/group/[id]', params: { id } });

function revokeCard(did: Did, card: MessageRowId | undefined): void {
  if (!card) return;
  markInviteCardRevoked(did, card).catch(logFailure('[group-join] 失效状态保存失败:'));
}
