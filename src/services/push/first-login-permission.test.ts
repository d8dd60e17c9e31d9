import { expect, test, vi } from 'vitest';
import { createFirstLoginNotificationPermission } from './create-first-login-permission';

test('asks once for the whole phone, and again after a failure', async () => {
  const stored = new Map<string, unknown>();
  const ensureNotificationPermission = vi.fn(async () => 'granted');
  const { maybePromptFirstLoginNotifPermission: prompt } = createFirstLoginNotificationPermission({
    kvGet: async (key) => stored.get(key),
    kvSet: async (key, value) => void stored.set(key, value),
    ensureNotificationPermission,
  });

  ensureNotificationPermission.mockRejectedValueOnce(new Error('no answer'));
  await expect(prompt()).rejects.toThrow('no answer');
  expect(await prompt()).toEqual({ prompted: true, result: 'granted' });
  expect(await prompt()).toEqual({ prompted: false });
  expect([...stored]).toEqual([['install.notif_perm_prompted.v1', true]]);
});
