import type { SettingsBlob } from '@/services/account/create-account-settings';

export type NotifyCategory = 'dm' | 'group' | 'call' | 'system';

/** What a notification reveals: the sender's name, or nothing. */
export type PreviewLevel = 'sender' | 'hidden';

/** The notification settings of an identity, which its devices share. */
export interface NotifyPrefs {
  /** Turns all notifications on or off. */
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

/** Whether calls may ring or vibrate. */
export const wantsCallKit = ({ soundOn, vibrateOn }: NotifyPrefs): boolean =>
  soundOn !== false || vibrateOn !== false;

/**
 * Reads the notification settings from the encrypted account settings. `receive` and `version` are
 * stored unencrypted, because the store needs them.
 */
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

/**
 * Changes the notification settings within the encrypted account settings, and keeps everything
 * else.
 */
export const blobWithPrefs = (
  blob: SettingsBlob | null,
  { categories, soundOn, vibrateOn, preview }: NotifyPrefs,
): SettingsBlob => ({
  ...blob,
  notify: { ...Object(blob?.notify), categories, soundOn, vibrateOn, preview },
});
