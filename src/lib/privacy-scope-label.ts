import type { PrivacyScope } from '@/services/account/privacy-requests';

/** These texts have to be translated before they are shown. */
export const PRIVACY_SCOPE_LABEL: Record<PrivacyScope, string> = {
  anyone: '任何人',
  contacts: '仅联系人',
  allowlist: '仅允许',
};
