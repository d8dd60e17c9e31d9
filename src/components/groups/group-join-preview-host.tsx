import { router, usePathname } from 'expo-router';
import { useEffect, useState } from 'react';
import { useT } from '@/i18n/i18n';
import { logFailure, messageOf } from '@/lib/errors';
import { showAlert } from '@/platform/alert';
import {
  completeGroupInviteJoin,
  isInviteInvalidError,
  isInviteRevokedError,
} from '@/services/groups/invites/group-invite-join';
import { useAuth } from '@/state/chats';
import {
  closeGroupInvitePreview,
  type GroupInvitePreview,
  useGroupInvitePreview,
} from '@/state/group-invite-preview';
import { markInviteCardRevoked } from '@/state/invite-cards';
import { GroupJoinPreviewSheet } from './group-join-preview-sheet';

/** Shows the invitation to a group above every page, until another page comes. */
export function GroupJoinPreviewHost() {
  const path = usePathname();
  const preview = useGroupInvitePreview();

  useEffect(() => closeGroupInvitePreview, [path]);

  if (!preview) return null;
  return <Invitation key={`${preview.cardId ?? 'scan'}:${preview.groupId}`} preview={preview} />;
}

function Invitation({ preview }: { preview: GroupInvitePreview }) {
  const t = useT();
  const { did } = useAuth();
  const [busy, setBusy] = useState(false);

  async function join(): Promise<void> {
    if (busy) return;
    setBusy(true);
    try {
      const { groupId, ver, link, cardId } = preview;
      const id = await completeGroupInviteJoin({ groupId, ver, link, cardId, selfDid: did });
      closeGroupInvitePreview();
      router.replace({ pathname: '/group/[id]', params: { id } });
    } catch (error) {
      const { code, status } = Object(error);
      console.warn('[group-invite-preview] 入群失败:', code, status, messageOf(error));
      if (isInviteInvalidError(error)) giveUp(error);
      setBusy(false);
      showAlert(t('无法加入'), t('邀请链接可能已失效或已过期,请向群主索取新链接。'));
    }
  }

  /** Nobody can join by this invitation any more. */
  function giveUp(error: unknown): void {
    const { cardId } = preview;
    if (cardId && isInviteRevokedError(error)) {
      markInviteCardRevoked(did, cardId).catch(
        logFailure('[group-invite-preview] 失效状态保存失败:'),
      );
    }
    closeGroupInvitePreview();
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
