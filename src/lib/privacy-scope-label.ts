import type { PrivacyScope } from '@/services/account/privacy-requests';

/** For translation, in the order in which they are offered. */
export const PRIVACY_SCOPE_LABEL: Record<PrivacyScope, string> = {
  anyone: '任何人',
  contacts: '仅联系人',
  allowlist: '仅允许',
};
