import { useState } from 'react';
import type { KickTarget } from '@/components/groups/manage/privacy-kick-sheet';
import { removalFailure } from '@/components/groups/removal-failure';
import { useFailureNotice } from '@/hooks/use-failure-notice';
import { LONG_FAILURE, type ShowToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { messageOf } from '@/lib/errors';
import { removePrivateMember } from '@/services/groups/group-ui-commands';
import { useAuth } from '@/state/chats';
import { refreshPrivacyMemberCount } from '@/state/privacy-member-count';

/** Lets the owner of a private group remove the sender of a message. */
export function usePrivacyKick(groupId: string, groupName: string, showToast: ShowToast) {
  const t = useT();
  const { did } = useAuth();
  const tellFailure = useFailureNotice('移出群聊', showToast);
  const [target, setTarget] = useState<KickTarget | null>(null);

  return {
    target,
    ask: (member: KickTarget): void => setTarget(member),
    close: (): void => setTarget(null),

    async doKick(): Promise<void> {
      if (!target) return;
      const { signPub, pseudonym } = target;
      setTarget(null);
      try {
        await removePrivateMember({ groupId, selfDid: did, name: groupName }, signPub);
        void refreshPrivacyMemberCount(did, groupId);
        showToast(t('已将 {pseudonym} 移出群聊', { pseudonym }));
      } catch (error) {
        console.warn('[group] 隐私群移出失败:', messageOf(error));
        tellFailure(removalFailure(error), LONG_FAILURE);
      }
    },
  };
}
