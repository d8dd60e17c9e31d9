import { expect, test, vi } from 'vitest';
import { getPermission } from './permissions.ts';

const system = vi.hoisted(() => ({ getMicrophonePermissionsAsync: vi.fn() }));
vi.mock('expo-camera', () => ({ Camera: system }));
vi.mock('react-native', () => ({ PermissionsAndroid: {}, Platform: {} }));

test.each([
  ['was allowed only once', true, 'undetermined'],
  ['was refused for good', false, 'denied'],
])('a microphone that %s', async (_, canAskAgain, status) => {
  const known = { granted: false, canAskAgain, status: 'denied' };
  system.getMicrophonePermissionsAsync.mockResolvedValue(known);
  expect(await getPermission('microphone')).toEqual({ ...known, status });
});
