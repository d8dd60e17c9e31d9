import { useEffect, useState } from 'react';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { logFailure, messageOf } from '@/lib/errors';
import { updateGroupMeta } from '@/services/groups/normal/normal-group-service';
import { getGroup } from '@/services/groups/requests/group-requests';

/** Whether newcomers need the owner's consent, and the function that changes it. */
export function useJoinApproval(groupId: string, showToast: ShowToast) {
  /** Undefined until the store has answered. */
  const [isNeeded, setNeeded] = useState<boolean>();

  useEffect(() => {
    let isOpen = true;
    if (!groupId) return;
    getGroup(groupId).then((group) => {
      // What was switched meanwhile is newer.
      if (isOpen && group) setNeeded((now) => now ?? !!group.confirmJoin);
    }, logFailure('[group-manage] 取入群确认态失败:'));
    return () => {
      isOpen = false;
    };
  }, [groupId]);

  async function change(confirmJoin: boolean): Promise<void> {
    setNeeded(confirmJoin);
    try {
      await updateGroupMeta(groupId, { confirmJoin });
    } catch (error) {
      console.warn('[group-manage] 入群确认切换失败:', messageOf(error));
      showToast('操作失败，请重试', FAILURE);
      setNeeded(!confirmJoin);
    }
  }

  return [isNeeded ?? false, change] as const;
}
