import { expect, test, vi } from 'vitest';
import { ringtone } from './call-native';

test('a call that rings shakes the phone once somebody has touched the page', async () => {
  const touch = vi.spyOn(navigator, 'userActivation', 'get');
  const vibrate = vi.spyOn(navigator, 'vibrate').mockReturnValue(true);

  touch.mockReturnValue({ hasBeenActive: false, isActive: false });
  await ringtone.start({ sound: false, vibrate: true });
  await ringtone.stop();
  expect(vibrate).not.toHaveBeenCalled();

  touch.mockReturnValue({ hasBeenActive: true, isActive: true });
  await ringtone.start({ sound: false, vibrate: true });
  expect(vibrate).toHaveBeenCalledOnce();
});
