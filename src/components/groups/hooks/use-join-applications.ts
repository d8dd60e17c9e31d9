import { useEffect, useState } from 'react';
import { changeFailure } from '@/components/groups/change-failure';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import type { Did } from '@/lib/did';
import { hasCode, messageOf } from '@/lib/errors';
import { resolveApplication } from '@/services/groups/group-ui-commands';
import { listGroupApplications } from '@/services/groups/normal/normal-group-service';
import type { JoinApplication } from '@/services/groups/requests/group-types';

/** The people who have asked to join a group. The owner answers them one at a time. */
export function useJoinApplications(groupId: string, showToast: ShowToast) {
  /** The people who have asked to join the group. Undefined until the list has been loaded. */
  const [applications, setApplications] = useState<readonly JoinApplication[]>();
  const [hasFailed, setFailed] = useState(false);
  const [isBusy, setBusy] = useState(false);

  useEffect(() => {
    let isOpen = true;
    if (!groupId || hasFailed) return;
    listGroupApplications(groupId).then(
      (list) => isOpen && setApplications(list),
      (error) => {
        console.warn('[group-approvals] 拉申请失败:', messageOf(error));
        if (isOpen) setFailed(true);
      },
    );
    return () => {
      isOpen = false;
    };
  }, [groupId, hasFailed]);

  const remove = (applicant: Did) =>
    setApplications((list) => list?.filter(({ applicantDid }) => applicantDid !== applicant));

  async function decide(applicant: Did, approve: boolean): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    try {
      await resolveApplication(groupId, applicant, approve);
      remove(applicant);
    } catch (error) {
      console.warn('[group-approvals] 处理失败:', messageOf(error));
      // The owner has already answered this application on another device, so it disappears here,
      // too.
      if (hasCode(error, 'ERR_NO_APPLICATION')) remove(applicant);
      else showToast(changeFailure(error), FAILURE);
    }
    setBusy(false);
  }

  return {
    applications,
    isBusy,
    decide,
    /** Loads the list again. Only defined if it couldn't be loaded. */
    retry: hasFailed ? () => setFailed(false) : undefined,
  };
}
