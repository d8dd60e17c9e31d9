import { expect, test, vi } from 'vitest';
import type { AppState } from '@/platform/app-state';
import type { MediaPermission } from '@/platform/media/media-library';
import { followMediaAccess, type MediaAccessPorts } from './follow-media-access';

const ALL: MediaPermission = { granted: true, canAskAgain: true, accessPrivileges: 'all' };
const SELECTED: MediaPermission = { ...ALL, accessPrivileges: 'limited' };
const UNASKED: MediaPermission = { granted: false, canAskAgain: true, accessPrivileges: 'none' };
const REFUSED: MediaPermission = { ...UNASKED, canAskAgain: false };

function setUp(permission: MediaPermission, answer = permission) {
  const phone = { permission };
  let change = () => {};
  let turn = (_state: AppState) => {};
  const statuses: string[] = [];
  const ports = {
    getMediaLibraryPermission: vi.fn(async () => phone.permission),
    askMediaLibraryPermission: vi.fn(async () => {
      phone.permission = answer;
      return answer;
    }),
    reselectMediaLibraryPermission: vi.fn(async () => {}),
    watchMediaLibrary(onChange) {
      change = onChange;
      return () => {};
    },
    appState: {
      current: 'active',
      subscribe(listener) {
        turn = listener;
        return () => {};
      },
    },
    onStatus: (status) => void statuses.push(status),
    onDenied: vi.fn(),
    onError: vi.fn(),
  } satisfies MediaAccessPorts;
  const revisions = { current: 0 };
  const stop = followMediaAccess('chat', revisions, ports);
  return { phone, ports, revisions, statuses, stop, change: () => change(), turn };
}

const settled = () => new Promise((resolve) => setTimeout(resolve));

test.each([
  ['full access is taken as it is', ALL, ALL, { asked: 0, reselected: 0, status: 'all' }],
  ['who was never asked is asked', UNASKED, ALL, { asked: 1, reselected: 0, status: 'all' }],
  ['who refused for good is not', REFUSED, REFUSED, { asked: 0, reselected: 0, status: 'denied' }],
  [
    'a selection can be changed',
    SELECTED,
    SELECTED,
    { asked: 0, reselected: 1, status: 'limited' },
  ],
])('%s, and only once', async (_case, permission, answer, { asked, reselected, status }) => {
  const { ports, statuses, change } = setUp(permission, answer);
  await settled();
  change();
  await settled();
  expect(statuses).toEqual([status, status]);
  expect(ports.askMediaLibraryPermission).toHaveBeenCalledTimes(asked);
  expect(ports.reselectMediaLibraryPermission).toHaveBeenCalledTimes(reselected);
  expect(ports.onDenied).toHaveBeenCalledTimes(status === 'denied' ? 1 : 0);
});

test('a denial is told again after access was given', async () => {
  const { phone, ports, change } = setUp(REFUSED);
  for (const permission of [REFUSED, ALL, REFUSED]) {
    phone.permission = permission;
    change();
    await settled();
  }
  expect(ports.onDenied).toHaveBeenCalledTimes(2);
});

test('answers are old once the app was left or the library changed', async () => {
  const { ports, statuses, revisions, stop, change, turn } = setUp(ALL);
  let answer = () => {};
  const late = () => new Promise<MediaPermission>((resolve) => (answer = () => resolve(ALL)));
  ports.getMediaLibraryPermission.mockImplementationOnce(late).mockImplementationOnce(late);
  await settled();
  turn('background');
  answer();
  await settled();
  expect(statuses).toEqual([]);
  turn('active');
  await settled();
  for (let i = 0; i < 3; i++) change();
  answer();
  await settled();
  expect(statuses).toEqual(['all']);
  expect(ports.getMediaLibraryPermission).toHaveBeenCalledTimes(3);

  const before = revisions.current;
  change();
  stop();
  await settled();
  expect(statuses).toEqual(['all']);
  expect(revisions.current).toBeGreaterThan(before);
});

test('a failure is told', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { ports, statuses, change } = setUp(ALL);
  await settled();
  ports.getMediaLibraryPermission.mockRejectedValue(new Error('down'));
  change();
  await settled();
  expect(statuses).toEqual(['all', 'error']);
  expect(ports.onError).toHaveBeenCalledOnce();
});
