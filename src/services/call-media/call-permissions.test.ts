import { beforeEach, expect, test, vi } from 'vitest';
import type { Permission } from '@/platform/permissions';
import { createCallPermissions } from './call-permissions';

const GRANTED: Permission = { granted: true, canAskAgain: true, status: 'granted' };
const NEW: Permission = { granted: false, canAskAgain: true, status: 'undetermined' };
const DENIED: Permission = { granted: false, canAskAgain: true, status: 'denied' };

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

function setUp(
  known: Record<'microphone' | 'camera', Permission>,
  answer = DENIED,
  { hasMicrophone = true, hasCamera = true } = {},
) {
  const getPermission = vi.fn(async (device: keyof typeof known) => known[device]);
  const requestPermission = vi.fn(async (_device: string) => answer);
  const permissions = createCallPermissions({
    systemUi: {
      askMicPermission: () => requestPermission('microphone'),
      withPermissionDialog: (operation) => operation(),
    },
    permissions: async () => ({
      ...{ getPermission, requestPermission },
      requestHeadsets: async () => void (await requestPermission('headsets')),
    }),
    hasMicrophone: async () => hasMicrophone,
    hasCamera: async () => hasCamera,
    settings: async () => ({ openAppSettings: () => Promise.reject(new Error('none')) }),
  });
  const asked = () => requestPermission.mock.calls.flat();
  return { ...permissions, getPermission, requestPermission, asked };
}

test.each([
  ['was refused before', DENIED, [], { ok: false, needsSettings: true, isMissing: false }],
  ['is refused now', NEW, ['microphone'], { ok: false, needsSettings: false, isMissing: false }],
  ['is there', GRANTED, ['headsets'], { ok: true }],
])('a call whose microphone %s', async (_, microphone, asked, result) => {
  const permissions = setUp({ microphone, camera: NEW });
  expect(await permissions.ensureCallPermissions('audio')).toMatchObject(result);
  expect(permissions.asked()).toEqual(asked);
});

test.each([NEW, GRANTED])(
  'a call without any microphone is told from a refusal: %o',
  async (known) => {
    const permissions = setUp({ microphone: known, camera: NEW }, DENIED, { hasMicrophone: false });
    expect(await permissions.ensureCallPermissions('audio')).toMatchObject({
      ...{ ok: false, needsSettings: false, isMissing: true },
    });
  },
);

test('a video call goes on without its camera', async () => {
  const refused = setUp({ microphone: GRANTED, camera: DENIED });
  expect(await refused.ensureCallPermissions('video')).toEqual({
    ...{ ok: true, cameraAllowed: false, cameraNeedsSettings: true },
  });
  expect(refused.asked()).toEqual(['headsets']);

  const granted = setUp({ microphone: DENIED, camera: NEW }, GRANTED);
  expect(await granted.ensureCallPermissions('video', true)).toMatchObject({ cameraAllowed: true });
  expect(granted.getPermission).not.toHaveBeenCalledWith('microphone');
});

test('a camera that is not there is told from one that is refused', async () => {
  const permissions = setUp({ microphone: GRANTED, camera: NEW }, DENIED, { hasCamera: false });
  const result = await permissions.ensureCallPermissions('video', true);
  expect(result).toEqual({ ok: true, cameraAllowed: false, isCameraMissing: true });
  expect(permissions.asked()).toEqual([]);
});

test('headsets that could not be asked for hold no call up, and are asked for later', async () => {
  const permissions = setUp({ microphone: GRANTED, camera: NEW });
  permissions.requestPermission.mockRejectedValueOnce(new Error('no screen'));
  for (const _ of [1, 2, 3]) expect(await permissions.ensureMicrophone()).toBe(true);
  expect(permissions.asked()).toEqual(['headsets', 'headsets']);
});

test('permissions that are broken count as refused', async () => {
  const { getPermission, openAppSettings, ...permissions } = setUp({
    microphone: NEW,
    camera: NEW,
  });
  getPermission.mockRejectedValue(new Error('no such module'));
  expect(await permissions.ensureMicrophone()).toBe(false);
  expect(await permissions.ensureCamera()).toBe(false);
  expect(await permissions.micPermissionGranted()).toBe(false);
  await openAppSettings();
});
