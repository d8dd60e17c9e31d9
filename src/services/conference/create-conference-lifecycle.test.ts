import { expect, test, vi } from 'vitest';
import { createSnapshot } from '@/lib/snapshot';
import type { CallPhase } from '@/services/call/manager/call-manager-types';
import type { CallForeground } from '@/services/call/ringing/call-foreground';
import { createConferenceControl } from './conference-control';
import {
  type ConferenceLifecyclePorts,
  createConferenceLifecycle,
} from './create-conference-lifecycle';
import { ME, MEETING, SELF, startGroupMeeting } from './group-meeting-fixture';

const settled = () => new Promise((resolve) => setTimeout(resolve));

function setUp() {
  const { store } = startGroupMeeting();
  const call = createSnapshot<{ phase: CallPhase }>({ phase: 'idle' });
  const events: string[] = [];
  const control = createConferenceControl({ noteInvited() {} });
  const ports = {
    ...{ store, control },
    unfinished: { note() {}, end: async () => {} },
    showCallNotice: (text: string) => void events.push(text),
    sendMeetingAnswer: vi.fn(async () => {}),
    runtimes: {
      conferenceRuntime: () => ({ admission: () => ({ sfuApiUrl: 'https://sfu' }) }),
      detachConferenceRuntime: (meetingId: string) => {
        events.push(`detach ${meetingId === MEETING}`);
        return () => void events.push('dispose');
      },
    },
    loadMedia: async () => ({
      disconnectEndedConference: async () => events.push('release') > 0,
    }),
    calls: {
      currentCallState: call.get,
      subscribeCallState: call.subscribe,
      callActions: { makeWayForMeeting: async () => void events.push('call refused') },
    },
    permissions: {
      micPermissionGranted: async () => true,
      cameraPermissionGranted: async () => false,
    },
    foreground: {
      begin: async ({ title, withCamera, micGranted }: Parameters<CallForeground['begin']>[0]) =>
        void events.push(
          `begin ${title}${withCamera ? ' with camera' : ''}${micGranted ? '' : ' to listen'}`,
        ),
      updateCamera: async (isOn: boolean) => void (isOn && events.push('camera')),
      end: async () => void events.push('end'),
    },
  };
  const lifecycle = createConferenceLifecycle(ports as unknown as ConferenceLifecyclePorts);
  lifecycle.installConferenceLifecycle();
  lifecycle.installConferenceLifecycle();
  const { permissions, sendMeetingAnswer } = ports;
  return { store, call, control, events, permissions, sendMeetingAnswer };
}

test('the service runs while sound and picture do', async () => {
  const { store, events } = setUp();
  for (const conn of ['connecting', 'connected', 'reconnecting'] as const) {
    store.setConferenceConn(conn);
    await settled();
  }
  expect(events).toEqual(['begin 语音通话中']);
  store.setConferenceConn('idle');
  await settled();
  expect(events).toEqual(['begin 语音通话中', 'end']);
});

test('the own other devices learn once at which server the meeting is', () => {
  const { store, sendMeetingAnswer } = setUp();
  store.endConference();
  store.beginConference('next', 0, ME, SELF, '');
  store.setConferenceConn('connected');
  expect(sendMeetingAnswer.mock.calls).toEqual([[SELF, 'next', 'https://sfu']]);
});

test('a camera that the user refuses to the app is not announced', async () => {
  const { store, events } = setUp();
  store.beginConference('filmed', 0, ME, SELF, '', { mediaType: 'video' });
  store.setConferenceConn('connected');
  await settled();
  expect(events).toEqual(['begin 视频通话中']);
});

test('whoever allows the microphone only when they speak has the service from then on', async () => {
  const { store, events, permissions } = setUp();
  permissions.micPermissionGranted = async () => false;
  store.setConferenceConn('connected');
  await settled();
  permissions.micPermissionGranted = async () => true;
  const self = { ...ME, isSelf: true, speaking: false };
  store.upsertMember({ ...self, micOn: true, videoOn: false });
  await settled();
  expect(events.splice(0)).toEqual(['begin 语音通话中 to listen', 'begin 语音通话中']);
  store.upsertMember({ ...self, micOn: true, videoOn: true });
  await settled();
  expect(events).toContain('camera');
});

test.each([
  { phase: 'connected' as const, next: 'connected' as const, ends: 0 },
  { phase: 'ringing' as const, next: 'connected' as const, ends: 0 },
  { phase: 'ringing' as const, next: 'idle' as const, ends: 1 },
])('a call that is $phase, then $next', async ({ phase, next, ends }) => {
  const { store, call, events } = setUp();
  store.setConferenceConn('connected');
  await settled();
  call.set({ phase });
  store.setConferenceConn('idle');
  await settled();
  expect(events).not.toContain('end');
  call.set({ phase: next });
  await settled();
  expect(events.filter((event) => event === 'end')).toHaveLength(ends);
});

test.each([{ minimized: true }, { minimized: false }])(
  'the runtime goes once the meeting was left; minimized: $minimized',
  async ({ minimized }) => {
    const { store, control, events } = setUp();
    let sent = () => {};
    const leave = vi.fn(() => new Promise<void>((resolve) => (sent = resolve)));
    control.bindConference({ leave, inviteDirect: async () => true });
    store.setConferenceMinimized(minimized);
    void control.sendConferenceLeave();
    store.endConference('通话已中断');
    await settled();
    expect(events).toEqual(['通话已中断', 'detach true', ...(minimized ? ['release'] : [])]);
    sent();
    await settled();
    expect(events.at(-1)).toBe('dispose');
  },
);

test('a call that began to ring on the way into a meeting gives way', async () => {
  const { store, events } = setUp();
  store.endConference();
  store.beginConference('next', 0, ME, SELF, '', { seededFromInvite: true });
  expect(events).not.toContain('call refused');
  store.markConferenceJoined();
  expect(events).toContain('call refused');
});
