import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';
import * as platform from '@/platform/push/notifications';
import { type AnnouncedCall, readNotificationData } from '@/services/call/signals/announced-call';
import type { BannerPress } from '@/services/call/signals/incoming-call-hints';

interface PressPorts {
  notifications: Pick<typeof platform, 'onNotificationPress' | 'takeLaunchPress'>;
  appState: Pick<typeof appState, 'subscribe'>;
}

/**
 * Listens to the buttons on the notifications of calls, also if pressing one has started the app.
 * Any other press only opens the app.
 */
export function registerNativeNotificationEvents(
  answer: (
    kind: BannerPress['kind'],
    notificationId: string,
    said: AnnouncedCall | null,
  ) => Promise<void>,
  ports: PressPorts = { notifications: platform, appState },
): void {
  const { notifications } = ports;
  let lastLaunch = '';

  async function hear({ id, action, data }: platform.NotificationPress): Promise<void> {
    if (action !== 'accept' && action !== 'reject') return;
    await answer(action, id, readNotificationData(data)).catch(
      logFailure('[push/voip] 处理来电通知按键失败:'),
    );
  }

  /**
   * Handles the notification that the user has pressed to open the app. Some systems report it
   * again whenever the app is opened, so repeats are ignored.
   */
  async function hearLaunch(): Promise<void> {
    const press = await notifications.takeLaunchPress();
    if (!press) return;
    const launch = `${press.id}|${press.action ?? ''}`;
    if (launch === lastLaunch) return;
    lastLaunch = launch;
    console.log(`[push/voip] 应用由通知拉起,动作=${press.action ?? '(主体)'}`);
    await hear(press);
  }

  const checkLaunch = () => void hearLaunch().catch(logFailure('[push] 读取拉起应用的通知失败:'));
  notifications.onNotificationPress(hear);
  checkLaunch();
  ports.appState.subscribe((state) => {
    if (state === 'active') checkLaunch();
  });
}
