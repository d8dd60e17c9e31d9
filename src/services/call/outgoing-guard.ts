import { t } from '@/i18n/i18n';

export { isCallGateRejection } from './call-gate-rejection';

/** Why there can be no call to this person, or null. */
export const outgoingGuardMessage = (blocked: boolean): string | null =>
  blocked ? t('你已屏蔽该联系人，请先解除屏蔽') : null;
