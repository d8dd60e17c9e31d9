import { t } from '@/i18n/i18n';
import { showAlert } from '@/platform/alert';
import { isGroupFull, isInviteInvalidError } from '@/services/groups/invites/invite-errors';

/**
 * Tells the user that the group is full, or whether to try again or to ask for a new invitation.
 */
export const showJoinFailure = (error: unknown): void =>
  showAlert(t('无法加入'), t(reasonOf(error)), [{ label: t('确定') }]);

function reasonOf(error: unknown): string {
  if (isGroupFull(error)) return '群成员已满';
  return isInviteInvalidError(error) ? INVALID_INVITE : '请重试';
}

export const INVALID_INVITE = '邀请链接可能已失效或已过期,请向群主索取新链接。';
