import { t } from '@/i18n/i18n';
import type { NotificationChannel } from '@/platform/push/notifications';
import type { NotifyPrefs } from '@/services/push/notify-rules';

/**
 * Tells the system how to show notifications of calls. They are silent, because the app itself
 * rings. Where the system prevents that, `hasToRing` gives them a sound.
 */
export const callChannel = (): NotificationChannel => ({
  id: 'call_v2',
  name: t('来电'),
  sound: false,
  vibration: false,
});

/**
 * Only the user can change an existing channel, not the app. So there is one channel for each
 * combination of settings, all with the same name.
 */
export const messageChannel = ({
  soundOn,
  vibrateOn,
}: Pick<NotifyPrefs, 'soundOn' | 'vibrateOn'>): NotificationChannel => ({
  id: `msg_v2_s${Number(soundOn)}v${Number(vibrateOn)}`,
  name: t('消息通知'),
  sound: soundOn,
  vibration: vibrateOn,
});
