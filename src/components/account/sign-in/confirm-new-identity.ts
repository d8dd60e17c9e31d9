import { t } from '@/i18n/i18n';
import { showAlert } from '@/platform/alert';

/**
 * Asks before a new identity replaces one that the store reports as revoked. The store may be
 * wrong, and the new identity overwrites the old one's backup, without which the old one can't be
 * recovered.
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
