import type { SettingsBlob } from '@/services/account/create-account-settings';

export type NotifyCategory = 'dm' | 'group' | 'call' | 'system';

/** How much a notification shows: who wrote, or nothing. */
export type PreviewLevel = 'sender' | 'hidden';

/** How an identity wants to hear of what happens. Its devices share it. */
export interface NotifyPrefs {
  /** The switch over all others. */
  receive: boolean;
  categories: Record<NotifyCategory, boolean>;
  soundOn: boolean;
  vibrateOn: boolean;
  preview: PreviewLevel;
  version: number;
}

export const DEFAULT_NOTIFY_PREFS: NotifyPrefs = {
  receive: true,
  categories: { dm: true, group: true, call: true, system: true },
  soundOn: true,
  vibrateOn: true,
  preview: 'sender',
  version: 0,
};

export const normalizePreviewLevel = (value: unknown): PreviewLevel =>
  value === 'hidden' ? 'hidden' : 'sender';

export const shouldNotify = (
  { receive, categories }: NotifyPrefs,
  category: NotifyCategory,
  { conversationMuted = false, isCurrentConversation = false } = {},
): boolean => receive && categories[category] && !conversationMuted && !isCurrentConversation;

/** Whether calls may make themselves heard or felt. */
export const wantsCallKit = ({ soundOn, vibrateOn }: NotifyPrefs): boolean =>
  soundOn !== false || vibrateOn !== false;

/** What the sealed settings say. The other two stand beside them, where the store can read them. */
export function prefsFromBlob(
  blob: SettingsBlob | null,
  receive: boolean,
  version: number,
): NotifyPrefs {
  const { categories, soundOn = true, vibrateOn = true, preview } = Object(blob?.notify);
  return {
    receive,
    categories: { ...DEFAULT_NOTIFY_PREFS.categories, ...categories },
    soundOn,
    vibrateOn,
    preview: normalizePreviewLevel(preview),
    version,
  };
}

/** Keeps all that others have put there. */
export const blobWithPrefs = (
  blob: SettingsBlob | null,
  { categories, soundOn, vibrateOn, preview }: NotifyPrefs,
): SettingsBlob => ({
  ...blob,
  notify: { ...Object(blob?.notify), categories, soundOn, vibrateOn, preview },
});
