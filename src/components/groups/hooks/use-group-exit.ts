import { useState } from 'react';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { messageOf } from '@/lib/errors';
import { useFrontScreen } from '@/navigation/front-screen';
import { goHome } from '@/navigation/go-root';
import { dissolveGroup, leaveGroup } from '@/services/groups/normal/normal-group-service';
import {
  dissolvePrivacyGroupFlow,
  leavePrivacyGroupFlow,
} from '@/services/groups/privacy/privacy-group-service';
import { useAuth } from '@/state/chats';
import type { Group } from './use-group';

/** Leaves a group, or dissolves it if the user is its owner. */
export function useGroupExit({ groupId, isPrivate, isOwner }: Group, showToast: ShowToast) {
  const t = useT();
  const { did } = useAuth();
  const { whenInFront } = useFrontScreen();
  const [isBusy, setBusy] = useState(false);

  function write(): Promise<void> {
    if (isPrivate) {
      return isOwner ? dissolvePrivacyGroupFlow(did, groupId) : leavePrivacyGroupFlow(did, groupId);
    }
    return isOwner ? dissolveGroup(groupId, did) : leaveGroup(groupId, did);
  }

  return {
    isBusy,

    async exit(): Promise<void> {
      if (isBusy) return;
      setBusy(true);
      try {
        await write();
        whenInFront(() => goHome(t(isOwner ? '群已解散 · 已通知所有成员' : '已退出群组')));
      } catch (error) {
        console.warn('[group-info] 退群/解散失败:', messageOf(error));
        showToast('操作失败，请重试', FAILURE);
        setBusy(false);
      }
    },
  };
}
