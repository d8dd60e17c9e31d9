import { useState } from 'react';
import { useScreenSignal } from '@/hooks/use-screen-signal';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { logFailure } from '@/lib/errors';
import type { GroupInviteRequest } from '@/services/groups/invites/create-group-invite-loader';
import { regenerateGroupInvite } from '@/services/groups/invites/group-invite-loader';

/**
 * Asks the group's owner to confirm that a new invite should replace the current one, and then
 * creates it.
 */
export function useInviteRenewal(
  request: GroupInviteRequest,
  { ver, reload, showToast }: { ver: number; reload: () => void; showToast: ShowToast },
) {
  const signal = useScreenSignal();
  const [step, setStep] = useState<'asking' | 'renewing'>();

  return {
    isAsking: step !== undefined,
    isRenewing: step === 'renewing',
    ask: () => setStep('asking'),
    /**
     * Closes the question without renewing the invite. Has no effect once the renewal has started.
     */
    cancel: () => setStep((before) => (before === 'asking' ? undefined : before)),

    async renew(): Promise<void> {
      if (step !== 'asking') return;
      setStep('renewing');
      await regenerateGroupInvite(request, ver, signal).catch((error) => {
        logFailure('[group-invite] 重新生成失败:')(error);
        showToast('更新失败', FAILURE);
      });
      // The invite is reloaded even after a failure, because another device may have renewed it
      // first.
      reload();
      setStep(undefined);
    },
  };
}
