import { t } from '@/i18n/i18n';
import { showAlert } from '@/platform/alert';
import type { RecoveryOutcome } from '@/services/identity/backup/recovery';

export const QUESTIONS = {
  revoked: {
    title: '该账号已注销',
    text: '创建新身份会永久删除原身份的备份。如果不是你注销的，请返回，稍后重新登录。',
  },
  unregistered: {
    title: '服务器不认识原身份',
    text: '它的备份还在。创建新身份会永久删除这份备份。如果你用过原身份，请返回，稍后重新登录。',
  },
  missing: {
    title: '找不到原身份的备份',
    text: '这个登录方式似乎已有身份。创建新身份后，原身份将永远无法找回。如果你用过原身份，请返回，稍后重新登录。',
  },
};

/**
 * Asks before a new identity replaces one that the store reports as revoked or unknown, or whose
 * backup it denies. The store may be wrong, and the new identity overwrites the old one's backup and
 * key, without which the old one can't be recovered.
 */
export const confirmNewIdentity = (outcome: Extract<RecoveryOutcome, string>): Promise<boolean> =>
  new Promise((resolve) => {
    const { title, text } = QUESTIONS[outcome];
    showAlert(t(title), t(text), [
      { label: t('返回'), onPress: () => resolve(false), leadsBack: true },
      { label: t('创建新身份'), onPress: () => resolve(true) },
    ]);
  });
