import { expect, test, vi } from 'vitest';
import type { Permission } from '@/platform/permissions';
import { createSystemUi } from './create-system-ui';

const answer = (granted: boolean, canAskAgain: boolean): Permission => ({
  granted,
  canAskAgain,
  status: granted ? 'granted' : 'denied',
});

function setUp({ microphone = answer(false, true), canReselect = true, isInFront = true } = {}) {
  const calls: string[] = [];
  const called = (name: string) => (): void => void calls.push(name);
  const media = vi.fn(async () => ({
    granted: true,
    canAskAgain: true,
    accessPrivileges: 'limited' as const,
  }));
  const requestPermission = vi.fn(async () => answer(true, true));
  const ui = createSystemUi({
    beginSystemUI: (now) => void calls.push(`begin ${now}`),
    finishSystemUI: called('finish'),
    endSystemUI: called('end'),
    serverTimeNow: () => 7,
    isInFront: () => isInFront,
    imagePicker: async () => ({ pickPicture: async () => null, takePicture: async () => null }),
    mediaLibrary: async () => ({
      canReselectMedia: canReselect,
      getMediaPermission: media,
      requestMediaPermission: media,
      reselectMedia: async (kinds) => void calls.push(`reselect ${kinds}`),
    }),
    permissions: async () => ({ getPermission: async () => microphone, requestPermission }),
  });
  return { ui, calls, media, requestPermission };
}

test('every trip begins and finishes, a failing one too', async () => {
  const { ui, calls } = setUp();
  const failure = new Error('no camera');
  await expect(ui.withSystemUI(() => Promise.reject(failure))).rejects.toBe(failure);
  expect(await ui.withSystemUI(async () => calls.push('work'))).toBe(4);
  await ui.pickFromCamera({ quality: 0.85 });
  expect(calls).toEqual(['begin 7', 'finish', 'begin 7', 'work', 'finish', 'begin 7', 'finish']);
});

test('what is asked before the app is in front opens no lock', async () => {
  const { ui, calls } = setUp({ isInFront: false });
  expect((await ui.askMicPermission()).granted).toBe(true);
  expect(calls).toEqual([]);
});

test.each([
  ['save', { writeOnly: true, kinds: ['photo'] }],
  ['chat', { writeOnly: false, kinds: ['photo', 'video'] }],
  ['avatar', { writeOnly: false, kinds: ['photo'] }],
] as const)('to "%s" asks for %o', async (purpose, access) => {
  const { ui, calls, media } = setUp();
  await ui.getMediaLibraryPermission(purpose);
  expect(calls).toEqual([]);
  await ui.askMediaLibraryPermission(purpose);
  expect(calls).toEqual(['begin 7', 'finish']);
  expect(media.mock.calls).toEqual([[access], [access]]);
});

test.each([
  { canReselect: true, trip: ['begin 7', 'reselect photo,video', 'finish'] },
  { canReselect: false, trip: [] },
])('lets users reselect where they can: $canReselect', async ({ canReselect, trip }) => {
  const { ui, calls } = setUp({ canReselect });
  await ui.reselectMediaLibraryPermission('chat');
  expect(calls).toEqual(trip);
});

test.each([
  { microphone: answer(true, true), asked: 0, may: true },
  { microphone: answer(false, false), asked: 0, may: false },
  { microphone: answer(false, true), asked: 1, may: true },
])('asks for the microphone $asked times', async ({ microphone, asked, may }) => {
  const { ui, requestPermission } = setUp({ microphone });
  expect(await ui.ensureMicPermission()).toBe(may);
  expect(requestPermission).toHaveBeenCalledTimes(asked);
});
