import { expect, test, vi } from 'vitest';
import { ensureNotificationPermission } from './notification-permission';

test('the browser asks about notifications only after a click, as some refuse before', async () => {
  const requestPermission = vi.fn(async () => 'granted');
  vi.stubGlobal('Notification', { permission: 'default', requestPermission });
  vi.spyOn(navigator, 'userActivation', 'get').mockReturnValue({
    hasBeenActive: true,
    isActive: false,
  });
  const answer = ensureNotificationPermission();
  await new Promise((resolve) => setTimeout(resolve));
  expect(requestPermission).not.toHaveBeenCalled();
  document.body.click();
  expect(await answer).toBe('granted');
});
