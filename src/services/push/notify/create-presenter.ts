import { t } from '@/i18n/i18n';
import * as notifications from '@/platform/push/notifications';
import { type AnnouncedCall, notificationData } from '@/services/call/signals/announced-call';
import type { BannerPress } from '@/services/call/signals/incoming-call-hints';
import { DEFAULT_NOTIFY_PREFS, type NotifyPrefs } from '@/services/push/notify-rules';
import type { NotificationLabel } from '@/services/push/push-labels';
import { callChannel, messageChannel } from './notify-channels';

interface CallButton extends notifications.NotificationButton {
  action: BannerPress['kind'];
}

interface PresenterPorts {
  /** The settings of the current identity. */
  notifyPrefs(): Promise<Pick<NotifyPrefs, 'soundOn' | 'vibrateOn'>>;
}

export type PushPresenter = ReturnType<typeof createPushPresenter>;

/** Shows and removes notifications by their id. Every function may fail. */
export function createPushPresenter({ notifyPrefs }: PresenterPorts) {
  return {
    async present(id: string, label: NotificationLabel): Promise<void> {
      const prefs = await notifyPrefs().catch(() => DEFAULT_NOTIFY_PREFS);
      const shown = { id, ...label, channel: messageChannel(prefs) };
      await notifications.showNotification(shown);
    },

    /** `said` is what the label tells the user about the call. */
    async presentCall(id: string, label: NotificationLabel, said: AnnouncedCall): Promise<void> {
      const { soundOn } = await notifyPrefs().catch(() => DEFAULT_NOTIFY_PREFS);
      await notifications.showNotification({
        ...{ id, ...label, channel: callChannel(), hasToRing: soundOn },
        data: notificationData(said),
        callButtons: [
          { action: 'accept', title: t('接听'), opensApp: true },
          { action: 'reject', title: t('拒接'), opensApp: false },
        ] satisfies CallButton[],
      });
    },

    dismiss: (id: string): Promise<void> => notifications.dismissNotification(id),
    setBadge: (count: number): Promise<void> => notifications.setNotificationBadge(count),
  };
}
