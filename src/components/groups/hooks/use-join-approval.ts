import { useEffect, useState } from 'react';
import { changeFailure } from '@/components/groups/change-failure';
import { useFailureNotice } from '@/hooks/use-failure-notice';
import type { ShowToast } from '@/hooks/use-toast';
import { logFailure, messageOf } from '@/lib/errors';
import { updateGroupMeta } from '@/services/groups/normal/normal-group-service';
import { getGroup } from '@/services/groups/requests/group-requests';

/** Whether new members need the owner's approval, and the function that changes this. */
export function useJoinApproval(groupId: string, showToast: ShowToast) {
  /** Whether new members need the owner's approval. Undefined until the setting has been loaded. */
  const [isNeeded, setNeeded] = useState<boolean>();
  const tellFailure = useFailureNotice('入群需我确认', showToast);

  useEffect(() => {
    let isOpen = true;
    if (!groupId) return;
    getGroup(groupId, { foreground: true }).then((group) => {
      // If the user has changed the switch meanwhile, their choice is newer than the loaded value.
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
      tellFailure(changeFailure(error));
      setNeeded(!confirmJoin);
    }
  }

  return [isNeeded ?? false, change] as const;
}
