import { t } from '@/i18n/i18n';
import type { NotificationChannel } from '@/platform/push/notifications';
import type { NotifyPrefs } from '@/services/push/notify-rules';

/** It has no sound of its own: the app rings. */
export const callChannel = (): NotificationChannel => ({
  id: 'call_v2',
  name: t('来电'),
  sound: false,
  vibration: false,
});

/**
 * Phones never let the app change a channel that is there, only the user. So there is one for each
 * choice, all under the same name.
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
