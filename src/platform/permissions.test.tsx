import { expect, test, vi } from 'vitest';
import { getPermission, requestPermission } from './permissions';

test('what was allowed for this visit counts, though the browser goes on to say "prompt"', async () => {
  vi.spyOn(navigator.permissions, 'query').mockResolvedValue({
    state: 'prompt',
  } as PermissionStatus);
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(new MediaStream());
  expect(await getPermission('camera')).toMatchObject({ granted: false, canAskAgain: true });
  await requestPermission('camera');
  expect(await getPermission('camera')).toMatchObject({ granted: true });
  expect(await getPermission('microphone')).toMatchObject({ granted: false });
});
