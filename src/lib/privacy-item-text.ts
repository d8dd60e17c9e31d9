import type { PrivacyPrefs, PrivacyScope } from '@/services/account/privacy-requests';

export type PrivacyRule = 'msg' | 'call' | 'online';

interface RuleText extends Record<PrivacyScope, string> {
  title: string;
  /** Shown below the link to the list of allowed people. */
  note: string;
}

/**
 * The texts of each rule and its three choices. They have to be translated before they are shown.
 */
export const PRIVACY_ITEM_TEXT: Record<PrivacyRule, RuleText> = {
  msg: {
    title: '谁可以给我发消息',
    anyone: '任何人都可以给你发消息，你可随时屏蔽。',
    contacts: '只有你的联系人可以给你发消息。',
    allowlist: '只有你选择的人可以给你发消息。',
    note: '仅你选择的人可给你发消息',
  },
  call: {
    title: '谁可以给我音视频',
    anyone: '任何人都可以跟你音视频通话。',
    contacts: '只有你的联系人可以跟你音视频通话。',
    allowlist: '只有你选择的人可以跟你音视频通话。',
    note: '仅你选择的人可通话',
  },
  online: {
    title: '谁可以看我的在线状态',
    anyone: '任何人都可以看到你的在线状态。',
    contacts: '只有你的联系人可以看到你的在线状态。',
    allowlist: '只有你选择的人可以看到你的在线状态。',
    note: '仅你选择的人可看到',
  },
};

/** The preferences behind each rule: who is allowed, and the list of people if only some are. */
export const PRIVACY_FIELDS = {
  msg: { scope: 'whoCanMsg', list: 'msgAllowlist' },
  call: { scope: 'whoCanCall', list: 'callAllowlist' },
  online: { scope: 'whoCanSee', list: 'seeAllowlist' },
} as const satisfies Record<PrivacyRule, { scope: keyof PrivacyPrefs; list: keyof PrivacyPrefs }>;

/**
 * The rule that a page shows, taken from `field` in its address. Without `field` it is the rule for
 * messages.
 */
export const privacyRuleOf = (field: string | undefined): PrivacyRule =>
  field === 'call' || field === 'online' ? field : 'msg';
