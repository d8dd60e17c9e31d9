import { t } from '@/i18n/i18n';

/** Why the user can't call this person. Null if they can. */
export const outgoingGuardMessage = (blocked: boolean): string | null =>
  blocked ? t('你已屏蔽该联系人，请先解除屏蔽') : null;
