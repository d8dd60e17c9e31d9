import { t } from '@/i18n/i18n';
import { showAlert } from '@/platform/alert';

/**
 * For a sign-in whose identity was revoked, as far as a store can be believed: a new one takes the
 * place of the old one's backup, without which nobody brings that back.
 */
export const confirmNewIdentity = (): Promise<boolean> =>
  new Promise((resolve) => {
    showAlert(
      t('该账号已注销'),
      t('创建新身份会永久删除原身份的备份。如果不是你注销的，请返回，稍后重新登录。'),
      [
        { label: t('返回'), onPress: () => resolve(false) },
        { label: t('创建新身份'), onPress: () => resolve(true) },
      ],
    );
  });
