import { beforeEach, expect, test, vi } from 'vitest';
import { createCallForeground } from './call-foreground';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
});

const CALL = { title: 'Call', text: 'Ann', withCamera: false };

function setUp() {
  const callService = {
    start: vi.fn(async (_notification: object) => {}),
    stop: vi.fn(async () => {}),
    areNotificationsEnabled: vi.fn(async () => true),
  };
  const sound = () => ({ start: vi.fn(async () => {}), stop: vi.fn(async () => {}) });
  const [ringtone, ringback] = [sound(), { ...sound(), setSpeaker: async () => {} }];
  const isInFront = vi.fn(() => true);
  let comeToFront = () => {};
  const foreground = createCallForeground({
    native: { callService, ringtone, ringback },
    requestNotificationPermission: async () => {},
    isInFront,
    untilInFront: () =>
      new Promise((resolve) => {
        comeToFront = resolve;
      }),
  });
  const uses = () => callService.start.mock.calls.map(([shown]) => Reflect.get(shown, 'uses'));
  return { foreground, callService, ringtone, isInFront, uses, comeToFront: () => comeToFront() };
}

test('the phone lets the app use no more than the call needs now', async () => {
  const { foreground, callService, isInFront, uses } = setUp();
  await foreground.begin({ ...CALL, ringing: true });
  await foreground.begin(CALL);
  await foreground.begin(CALL);
  expect(uses()).toEqual(['loudspeaker', 'microphone']);

  isInFront.mockReturnValueOnce(false);
  await foreground.updateCamera(true, CALL);
  await foreground.updateCamera(true, CALL);
  await foreground.updateCamera(true, CALL);
  expect(uses()).toEqual(['loudspeaker', 'microphone', 'camera']);

  await foreground.end();
  expect([callService.stop.mock.calls.length, foreground.getStatus().running]).toEqual([1, false]);
});

test('the notification says who is there as soon as that is known', async () => {
  const { foreground, callService, isInFront } = setUp();
  await foreground.begin({ ...CALL, text: '' });
  isInFront.mockReturnValue(false);
  await foreground.begin({ ...CALL, title: 'Video call', withCamera: true });
  await foreground.begin({ ...CALL, title: 'Somebody else', ringing: true });
  const shown = callService.start.mock.calls.map(([notification]) => notification);
  expect(shown).toMatchObject([
    { title: 'Call', text: '', uses: 'microphone' },
    { title: 'Video call', text: 'Ann', uses: 'microphone' },
  ]);
});

test('whoever refuses the microphone still hears the others, and may allow it later', async () => {
  const { foreground, uses } = setUp();
  for (const micGranted of [false, false, true, true]) {
    await foreground.begin({ ...CALL, micGranted });
    // This must change nothing: a service with the camera also claims the microphone, and Android
    // kills an app that does so without permission.
    if (!micGranted) await foreground.updateCamera(true, CALL);
  }
  expect(uses()).toEqual(['loudspeaker', 'microphone']);
});

test('the microphone is asked for only in front, and not for a call that is over', async () => {
  const { foreground, isInFront, uses, comeToFront } = setUp();
  for (const isOver of [true, false]) {
    isInFront.mockReturnValueOnce(false);
    await foreground.begin(CALL);
    expect(uses()).toEqual([]);
    if (isOver) await foreground.end();
    comeToFront();
    await vi.waitFor(() => expect(uses()).toEqual(isOver ? [] : ['microphone']));
  }
});

test('what the phone refuses is told, and the call goes on', async () => {
  const { foreground, callService } = setUp();
  callService.start.mockRejectedValueOnce(new Error('in the background'));
  await foreground.begin(CALL);
  expect(foreground.getStatus()).toMatchObject({ failed: true, reason: 'in the background' });
  await foreground.end();
  expect(callService.stop).toHaveBeenCalledOnce();

  callService.areNotificationsEnabled.mockResolvedValueOnce(false);
  await foreground.begin(CALL);
  expect(foreground.getStatus()).toMatchObject({ running: true, notificationsDisabled: true });
});

test('a ringtone plays once, and again after a refusal', async () => {
  const { foreground, ringtone } = setUp();
  ringtone.start.mockRejectedValueOnce(new Error('touch the page first'));
  await foreground.ring();
  await foreground.ring(false);
  await foreground.ring();
  const all = { sound: true, vibrate: true, title: expect.any(String) };
  expect(ringtone.start.mock.calls).toEqual([[all], [{ ...all, sound: false }]]);
  await foreground.stopRing();
  expect(ringtone.stop).toHaveBeenCalledOnce();
});
