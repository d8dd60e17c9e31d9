import { router, usePathname } from 'expo-router';
import { useEffect, useState } from 'react';
import { useScreenSignal } from '@/hooks/use-screen-signal';
import { logFailure, messageOf } from '@/lib/errors';
import { completeGroupInviteJoin } from '@/services/groups/invites/group-invite-join';
import {
  isInviteInvalidError,
  isInviteRevokedError,
} from '@/services/groups/invites/invite-errors';
import { useAuth } from '@/state/chats';
import {
  closeGroupInvitePreview,
  type GroupInvitePreview,
  useGroupInvitePreview,
} from '@/state/group-invite-preview';
import { markInviteCardRevoked } from '@/state/invite-cards';
import { GroupJoinPreviewSheet } from './group-join-preview-sheet';
import { showJoinFailure } from './show-join-failure';

/** Shows the invitation to a group above all pages, until the user goes to another page. */
export function GroupJoinPreviewHost() {
  const path = usePathname();
  const preview = useGroupInvitePreview();

  useEffect(() => closeGroupInvitePreview, [path]);

  if (!preview) return null;
  return <Invitation key={`${preview.cardId ?? 'scan'}:${preview.groupId}`} preview={preview} />;
}

function Invitation({ preview }: { preview: GroupInvitePreview }) {
  const { did } = useAuth();
  const [busy, setBusy] = useState(false);
  const closing = useScreenSignal();

  async function join(): Promise<void> {
    if (busy) return;
    setBusy(true);
    try {
      const { groupId, ver, link, cardId } = preview;
      const id = await completeGroupInviteJoin({ groupId, ver, link, cardId, selfDid: did });
      // If the user went to another page during the joining, the group isn't opened. It is in the
      // chat list.
      if (closing.aborted) return;
      closeGroupInvitePreview();
      router.replace({ pathname: '/group/[id]', params: { id } });
    } catch (error) {
      const { code, status } = Object(error);
      console.warn('[group-invite-preview] 入群失败:', code, status, messageOf(error));
      if (isInviteInvalidError(error)) giveUp(error);
      setBusy(false);
      showJoinFailure(error);
    }
  }

  /** Closes the preview, because the invitation can't be used any more. */
  function giveUp(error: unknown): void {
    const { cardId } = preview;
    if (cardId && isInviteRevokedError(error)) {
      markInviteCardRevoked(did, cardId).catch(
        logFailure('[group-invite-preview] 失效状态保存失败:'),
      );
    }
    if (!closing.aborted) closeGroupInvitePreview();
  }

  return (
    <GroupJoinPreviewSheet
      preview={preview}
      busy={busy}
      onClose={() => busy || closeGroupInvitePreview()}
      onJoin={join}
    />
  );
}
