import { router } from 'expo-router';
import { useEffect, useState } from 'react';
import { showJoinFailure } from '@/components/groups/show-join-failure';
import { bodyOf, type Did } from '@/lib/did';
import { hasCode, logFailure, messageOf } from '@/lib/errors';
import { useFrontScreen } from '@/navigation/front-screen';
import { keyboard } from '@/platform/input/keyboard';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { InviteCardPayload } from '@/services/chat/codecs/cards';
import {
  existingInviteConversation,
  isInviteCardInvalid,
  prepareGroupInviteCard,
} from '@/services/groups/invites/group-invite-join';
import { isInviteRevokedError } from '@/services/groups/invites/invite-errors';
import { useAuth } from '@/state/chats';
import { useGroupMembers, useMyGroups } from '@/state/groups';
import {
  markInviteCardRevoked,
  markInviteCardUsed,
  useInviteCardLocalStatus,
  useInviteCardUsed,
} from '@/state/invite-cards';
import { inviteCardLook, inviteCardState } from './invite-card-rules';

export interface InviteCardOptions {
  payload: InviteCardPayload;
  mine: boolean;
  msgId: MessageRowId;
  /** For a card that the user has sent: who received it. Undefined if it was sent to a group. */
  peerDid?: Did;
}

/** The state of an invitation to a group, and what a tap on its card does. */
export function useInviteCard({ payload, mine, msgId, peerDid }: InviteCardOptions) {
  const { gid, ver, link, expiry } = payload;
  const { did } = useAuth();
  const { ifInFront } = useFrontScreen();
  const [busy, setBusy] = useState(false);
  const status = useInviteCardLocalStatus(msgId);
  const members = useGroupMembers(gid);
  const isAdmitted = useMyGroups().some(({ groupId }) => groupId === gid) && status === 'pending';
  const state = inviteCardState({
    mine,
    iJoined: useInviteCardUsed(msgId),
    peerJoined:
      !!peerDid &&
      members.some((one) => one.status === 'active' && bodyOf(one.memberRef) === bodyOf(peerDid)),
    pending: status === 'pending',
    expired: status === 'revoked',
  });
  const look = inviteCardLook(mine, state);

  useEffect(() => {
    if (!did || !isAdmitted) return;
    markInviteCardUsed(did, msgId).catch(warn('[group-invite-card] 入群状态保存失败:'));
  }, [did, msgId, isAdmitted]);

  useEffect(() => {
    if (!did || state !== 'open') return;
    let isShown = true;
    isInviteCardInvalid({ gid, ver, link })
      .then(async (isInvalid) => {
        if (isInvalid && isShown) await markInviteCardRevoked(did, msgId);
      })
      .catch(warn('[group-invite-card] 失效状态核对失败:'));
    return () => {
      isShown = false;
    };
  }, [did, msgId, state, gid, ver, link]);

  const revoke = () =>
    markInviteCardRevoked(did, msgId).catch(logFailure('[group-invite-card] 失效状态保存失败:'));

  async function openOrJoin(): Promise<void> {
    try {
      const id = await existingInviteConversation(payload, did);
      if (id) return ifInFront(() => router.push({ pathname: '/group/[id]', params: { id } }));
    } catch (error) {
      warn('[group-invite-card] 无法核实邀请:')(error);
      if (isInviteRevokedError(error)) return revoke();
      if (!hasCode(error, 'ERR_SESSION_CHANGED')) showJoinFailure(error);
      return;
    }
    if (!look.actionable) return;
    const outcome = await prepareGroupInviteCard(payload, msgId).catch((error) => {
      warn('[group-invite-card] 无法核实邀请:')(error);
      // If the check itself has failed, the page for joining opens, because it checks the
      // invitation again.
      return isInviteRevokedError(error) ? 'invalid' : 'approval';
    });
    if (outcome === 'invalid') await revoke();
    if (outcome === 'approval') ifInFront(openJoinPage);
  }

  function openJoinPage(): void {
    const params = { gid, ver: `${ver}`, card: msgId, ...(expiry && { expiry: `${expiry}` }) };
    router.push({ pathname: '/group-join', params });
  }

  return {
    look,
    busy,

    async press(): Promise<void> {
      if (busy) return;
      setBusy(true);
      keyboard.dismiss();
      await openOrJoin().finally(() => setBusy(false));
    },
  };
}

const warn = (text: string) => (error: unknown) => {
  const { code, status } = Object(error);
  console.warn(text, { code, status, message: messageOf(error) });
};
