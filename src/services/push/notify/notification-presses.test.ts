import { expect, test, vi } from 'vitest';
import type { AppState } from '@/platform/app-state';
import type { NotificationPress } from '@/platform/push/notifications';
import { registerNativeNotificationEvents } from './notification-presses';

test('answers on notifications are heard, and one that opened the app only once', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const answers: string[] = [];
  let press = async (_: NotificationPress) => {};
  let change = (_: AppState) => {};
  let launch: NotificationPress = { id: 'call', action: 'reject' };
  registerNativeNotificationEvents(async (kind, id) => void answers.push(`${kind} ${id}`), {
    notifications: {
      takeLaunchPress: async () => launch,
      onNotificationPress(listener) {
        press = listener;
      },
    },
    appState: {
      subscribe(listener) {
        change = listener;
        return () => {};
      },
    },
  });
  await vi.waitFor(() => expect(answers).toEqual(['reject call']));

  change('active');
  await press({ id: 'message' });
  await press({ id: 'other', action: 'accept' });
  expect(answers.splice(0)).toEqual(['reject call', 'accept other']);
  launch = { id: 'call', action: 'accept' };
  change('active');
  await vi.waitFor(() => expect(answers).toEqual(['accept call']));
});
