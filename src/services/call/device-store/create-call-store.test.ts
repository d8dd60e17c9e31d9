import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { createListeners } from '@/lib/listeners';
import { createSnapshot } from '@/lib/snapshot';
import type { CallManager } from '@/services/call/call-manager';
import {
  answerCallPermissionSettings,
  cancelCallPermissionSettings,
} from '@/services/call/call-permission-prompt';
import type { CallState } from '@/services/call/manager/call-manager-types';
import { noCall } from '@/services/call/manager/current-call';
import { createIncomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { createRedialThrottle } from '@/services/call/view/redial-throttle';
import { createDeviceDoor } from '@/services/call-media/device-door';
import type { CallRuntimeHost, RingPrefs } from './call-store-types';
import { createCallStore } from './create-call-store';

const ME = canonicalDid('a'.repeat(32));
const ANN = canonicalDid('b'.repeat(32));
const RINGING = { phase: 'ringing', meetingId: 'm', peerDid: ANN } as const;
const CALLING = { ...RINGING, phase: 'calling', isCaller: true } as const;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  return cancelCallPermissionSettings;
});

async function setUp() {
  const hosts: CallRuntimeHost[] = [];
  const call = createSnapshot<CallState>(noCall());
  const manager = {
    getState: call.get,
    onStateChange: (listener: (state: CallState) => void) =>
      call.subscribe(() => listener(call.get())),
    startCall: vi.fn<CallManager['startCall']>(async () => {}),
    captureAcceptClick: vi.fn(() => true),
    markAccepting: vi.fn(() => true),
    markAcceptFailed: vi.fn(() => true),
    accept: vi.fn(async () => {}),
    reject: vi.fn(async () => {}),
    onSignal: vi.fn(async () => {}),
    reset: vi.fn(() => call.set(noCall())),
  };
  const media = {
    setMicrophoneEnabled: vi.fn(async () => {}),
    setCameraEnabled: vi.fn(async () => {}),
    setSpeakerphone: vi.fn(async () => {}),
    hasHeadset: async () => false,
  };
  const allow = async () => true;
  const buildCallRuntime = vi.fn(async (host: CallRuntimeHost): Promise<object | null> => {
    hosts.push(host);
    return {
      deviceDeps: { media, permissions: { ensureMicrophone: allow, ensureCamera: allow } },
      peerWatch: { observeCall() {} },
      peerLinkWatch: { observeCall() {} },
    };
  });
  const isCurrentDevice = vi.fn(allow);
  const foreground = {
    begin: vi.fn(async () => {}),
    end: vi.fn(async () => {}),
    ring: vi.fn(async () => {}),
    stopRing: vi.fn(async () => {}),
    ringback: vi.fn(async () => {}),
    stopRingback: vi.fn(async () => {}),
    setRingbackSpeaker: vi.fn(async () => {}),
    updateCamera: vi.fn(async () => {}),
  };
  const permissions = {
    ensureCallPermissions: vi.fn(async (): Promise<object> => ({ ok: true, cameraAllowed: true })),
    openAppSettings: vi.fn(async () => {}),
    cameraPermissionGranted: allow,
  };
  const ringPrefs = vi.fn(
    async (): Promise<RingPrefs> => ({
      ...{ rings: true, sound: true, vibrate: false },
    }),
  );
  const hints = createIncomingCallHints();
  const isBlocked = vi.fn(() => false);
  const contacts = createListeners('');
  const door = createDeviceDoor({} as never);
  const store = createCallStore({
    ...{ foreground, permissions, ringPrefs, hints, isBlocked, door },
    subscribeContacts: contacts.add,
    redialThrottle: createRedialThrottle(),
    nameOf: async () => 'Ann',
    readViewSources: async () => ({
      call: call.get(),
      conference: {
        meetingId: '',
        hostDid: '',
        selfDid: '',
        seededFromInvite: false,
        conn: 'idle',
      },
      invite: null,
      links: () => null,
    }),
    loadMachinery: async () => ({
      buildCallRuntime,
      isCurrentDevice,
      teardownCallRuntime() {},
      createCallManager: () => manager,
    }),
  } as never);
  await store.bindCallAccount(ME);

  const change = (next: Partial<CallState>) => call.set({ ...call.get(), ...next });
  /** Waits until all pending promises have run. */
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  /** Ends the call, through the same phases as the real call manager. */
  function end(next: Partial<CallState> = {}): void {
    change({ phase: 'ending', ...next });
    change({ phase: 'ended' });
    call.set({ ...noCall(), ...next });
  }
  return {
    ...{ store, actions: store.callActions, hosts, manager, media, buildCallRuntime },
    isCurrentDevice,
    ...{ foreground, permissions, ringPrefs, hints, isBlocked, door, change, end, settle },
    contacts,
  };
}

test('a call rings until it is answered, as the user wants to hear it', async () => {
  const { foreground, ringPrefs, change, settle } = await setUp();
  change(RINGING);
  await settle();
  expect(foreground.ring.mock.calls).toEqual([[true, false]]);
  change({ phase: 'connecting' });
  expect(foreground.stopRing).toHaveBeenCalledOnce();

  // This call begins, but ends before the ringing settings are loaded.
  change({ ...RINGING, meetingId: 'n' });
  change(noCall());
  ringPrefs.mockResolvedValueOnce({ rings: false, sound: true, vibrate: true });
  change({ ...RINGING, meetingId: 'o' });
  await settle();
  expect(foreground.ring).toHaveBeenCalledOnce();
});

test('a call that was rejected on its banner does not ring', async () => {
  const { store, foreground, hints, change, settle } = await setUp();
  hints.recordAction('m', 'reject', null);
  change(RINGING);
  await store.ringForIncomingPush('m');
  await settle();
  expect(foreground.ring).not.toHaveBeenCalled();
});

test.each([
  ['busy', true, {}, { result: 'busy' }],
  ['missed', true, {}, { result: 'missed' }],
  ['answered', true, {}, null],
  ['busy', false, {}, null],
  ['failed', false, { lastError: 'connect_timeout' }, { result: 'failed', connectionFailed: true }],
  ['failed', true, { lastError: 'peer_deactivated' }, { result: 'failed', deactivated: true }],
] as const)('after "%s", told to the caller: %s, %o, the card says %o', async (...row) => {
  const [result, isCaller, reason, card] = row;
  const { store, actions, hosts, change, end } = await setUp();
  change({ ...(isCaller ? CALLING : RINGING), mediaType: 'video' });
  hosts[0]?.noteCallResult(result);
  end(reason);
  const expected = card && { ...card, peerDid: ANN, mediaType: 'video' };
  expect(store.view().outcome).toEqual(expected);

  actions.redial();
  change(CALLING);
  expect(store.view().outcome).toBeNull();
});

test('while people talk their devices are on, and the phone shows whom they talk with', async () => {
  const { store, foreground, media, change, end, settle } = await setUp();
  change(CALLING);
  await store.callActions.toggleAudioOutput();
  expect(foreground.ringback.mock.calls).toEqual([[false, 'm']]);
  expect(foreground.setRingbackSpeaker).toHaveBeenCalledWith(true);
  change({ phase: 'connected' });
  expect(foreground.stopRingback).toHaveBeenCalledOnce();
  await settle();
  expect(store.view().devices).toMatchObject({ micOn: true, audioOutput: 'speaker' });
  expect(foreground.begin).toHaveBeenCalledWith({
    ...{ title: '语音通话中', text: 'Ann', withCamera: false, micGranted: true },
  });
  change({ phase: 'rekeying' });
  change({ phase: 'connected' });
  await settle();
  expect(foreground.begin).toHaveBeenCalledOnce();

  end();
  await settle();
  expect(media.setMicrophoneEnabled.mock.calls).toEqual([[true], [false]]);
  expect(foreground.end).toHaveBeenCalledOnce();
});

test('others hear and see the user only after a tap, and only what is on', async () => {
  const { actions, door, manager, change, end, settle } = await setUp();
  const on = () => (['audio', 'video'] as const).filter((device) => door.isOn('m', device));
  const ring = () => change({ ...RINGING, mediaType: 'video' });
  ring();
  // This is what the phone sees if the caller's server says that it has answered.
  change({ phase: 'connected' });
  await settle();
  expect(on()).toEqual([]);
  end();

  ring();
  actions.accept('m');
  await settle();
  expect(on()).toEqual(['audio', 'video']);
  change({ phase: 'connected' });
  await actions.setMic(false);
  expect(on()).toEqual(['video']);
  end();
  expect(on()).toEqual([]);

  manager.startCall.mockImplementation(async (...[, , onBegin]) => onBegin?.('m'));
  actions.start(ANN, 'audio');
  await settle();
  expect(on()).toEqual(['audio']);
});

test('a call that ends while its microphone starts leaves nothing running', async () => {
  const { foreground, media, change, end, settle } = await setUp();
  change({ ...CALLING, phase: 'connected' });
  end();
  await settle();
  expect(media.setMicrophoneEnabled.mock.lastCall).toEqual([false]);
  expect(foreground.begin).not.toHaveBeenCalled();
});

test('a call stops ringing when the user blocks the caller', async () => {
  const { contacts, isBlocked, manager, change } = await setUp();
  change(RINGING);
  contacts.tell();
  expect(manager.reject).not.toHaveBeenCalled();
  isBlocked.mockReturnValue(true);
  contacts.tell();
  expect(manager.reject).toHaveBeenCalledOnce();
});

test('calling somebody needs a free line, their consent and some patience', async () => {
  const { store, actions, manager, isBlocked, change, settle } = await setUp();
  const call = async () => {
    actions.clearStartBlocked();
    actions.start(ANN, 'audio');
    actions.start(ANN, 'audio');
    await settle();
    return store.view().startBlocked;
  };
  isBlocked.mockReturnValueOnce(true);
  expect(await call()).toBe('你已屏蔽该联系人，请先解除屏蔽');
  change(RINGING);
  expect(await call()).toBe('当前正在通话中');
  change(noCall());
  expect([await call(), await call(), await call()]).toEqual([
    ...[null, null, '操作过于频繁，请 3 秒后再试'],
  ]);
  expect(manager.startCall.mock.calls).toEqual([
    [ANN, 'audio', expect.any(Function)],
    [ANN, 'audio', expect.any(Function)],
  ]);
});

const NO_MICROPHONE = { ok: false, blocked: 'microphone', needsSettings: true };

test('without a microphone there is no call, but a way to the settings', async () => {
  const { actions, manager, permissions, settle } = await setUp();
  permissions.ensureCallPermissions.mockResolvedValue(NO_MICROPHONE);
  actions.start(ANN, 'audio');
  await settle();
  answerCallPermissionSettings('settings');
  await settle();
  expect(permissions.openAppSettings).toHaveBeenCalledOnce();
  expect(manager.startCall).not.toHaveBeenCalled();
});

test.each([
  ['settings', 'markAcceptFailed'],
  ['decline', 'reject'],
] as const)('whoever answers without a microphone and says "%s": %s', async (answer, then) => {
  const { actions, manager, foreground, permissions, change, settle } = await setUp();
  change(RINGING);
  permissions.ensureCallPermissions.mockResolvedValue(NO_MICROPHONE);
  actions.accept('m');
  actions.accept('m');
  await settle();
  expect(foreground.stopRing).toHaveBeenCalledOnce();
  answerCallPermissionSettings(answer);
  await settle();
  expect([manager[then].mock.calls, manager.accept.mock.calls]).toEqual([[['m']], []]);
});

test('where no microphone is plugged in, a call rings on, and the user learns why', async () => {
  const { store, actions, manager, permissions, change, settle } = await setUp();
  permissions.ensureCallPermissions.mockResolvedValue({ ok: false, isMissing: true });
  actions.start(ANN, 'audio');
  await settle();
  expect([store.view().startBlocked, manager.startCall.mock.calls]).toEqual([
    ...['没有可用的麦克风', []],
  ]);
  change(RINGING);
  actions.accept('m');
  await settle();
  expect(manager.markAcceptFailed).toHaveBeenCalledWith('m');
  expect(manager.reject).not.toHaveBeenCalled();
});

test('a video call is answered without a camera, and nobody asks for it again', async () => {
  const { store, actions, manager, permissions, change, settle } = await setUp();
  change({ ...RINGING, mediaType: 'video' });
  permissions.ensureCallPermissions.mockResolvedValue({ ok: true, cameraAllowed: false });
  actions.accept('m', 'banner');
  await settle();
  expect(manager.markAccepting).toHaveBeenCalledWith('m', 'banner');
  expect(manager.accept).toHaveBeenCalledOnce();

  change({ phase: 'connected' });
  await settle();
  expect(store.view().devices).toMatchObject({ cameraOn: false, permissionDenied: 'camera' });
  expect(permissions.ensureCallPermissions).toHaveBeenCalledTimes(2);

  permissions.ensureCallPermissions.mockResolvedValue({ ok: true, cameraAllowed: true });
  actions.toggleCamera();
  await settle();
  expect(store.view().devices.cameraOn).toBe(true);
});

test('a camera that is still starting can be turned off and on again', async () => {
  const { store, actions, media, change, settle } = await setUp();
  change({ ...RINGING, phase: 'connected' });
  await settle();
  media.setCameraEnabled.mockReturnValueOnce(new Promise(() => {}));
  for (const isOn of [true, false, true]) {
    actions.toggleCamera();
    await settle();
    expect(store.view().devices.cameraOn).toBe(isOn);
  }
});

test('an answer that fails lets the phone ring again', async () => {
  const { actions, manager, foreground, change, settle } = await setUp();
  change(RINGING);
  await settle();
  manager.accept.mockRejectedValueOnce(new Error('no way'));
  actions.accept('m');
  await settle();
  expect(foreground.ring).toHaveBeenCalledTimes(2);
});

test('nobody calls as the identity that was signed in before, even if the next can not call', async () => {
  const { store, actions, manager, change, settle, ...runtime } = await setUp();
  const { buildCallRuntime, isCurrentDevice } = runtime;
  change(RINGING);
  const damaged = new Error('damaged');
  buildCallRuntime.mockRejectedValueOnce(damaged).mockRejectedValueOnce(damaged);
  await expect(store.bindCallAccount(ANN)).rejects.toThrow('damaged');
  expect([manager.reset.mock.calls.length, store.view().call.phase]).toEqual([1, 'idle']);
  actions.start(ANN, 'audio');
  await settle();
  expect(manager.startCall).not.toHaveBeenCalled();

  await store.bindCallAccount(ME);
  await store.bindCallAccount(ME);
  expect(buildCallRuntime).toHaveBeenCalledTimes(4);

  // The user has signed in again. That gave this phone another device id, so the calls must be set
  // up again.
  isCurrentDevice.mockResolvedValueOnce(false);
  await store.bindCallAccount(ME);
  expect(buildCallRuntime).toHaveBeenCalledTimes(5);
});

test('a call that can not be made possible says so, and the next press tries again', async () => {
  const { store, actions, manager, settle, buildCallRuntime } = await setUp();
  const offline = new Error('offline');
  buildCallRuntime.mockRejectedValueOnce(offline).mockRejectedValueOnce(offline);
  await expect(store.bindCallAccount(ANN)).rejects.toThrow('offline');
  actions.start(ME, 'audio');
  await settle();
  expect(store.view().startBlocked).toBe('操作失败，请重试');
  actions.start(ME, 'audio');
  await settle();
  expect(manager.startCall.mock.calls).toEqual([[ME, 'audio', expect.any(Function)]]);
});

test('whoever calls before calls are possible is only kept waiting', async () => {
  const { store, actions, manager, settle } = await setUp();
  void store.bindCallAccount(ANN);
  await Promise.resolve();
  actions.start(ME, 'video');
  await settle();
  expect(manager.startCall.mock.calls).toEqual([[ME, 'video', expect.any(Function)]]);
});

test('a signal that comes while calls are being made possible reaches them', async () => {
  const { store, manager, hosts, buildCallRuntime } = await setUp();
  const signal = { type: 'call.invite' } as never;
  const build = buildCallRuntime.getMockImplementation();
  let early: Promise<void> | undefined;
  buildCallRuntime.mockImplementationOnce(async (host) => {
    early = host.onSignal(signal);
    return build?.(host) ?? null;
  });
  await store.bindCallAccount(ANN);
  await early;
  expect(manager.onSignal.mock.calls).toEqual([[signal]]);
  // A late signal for the former user must fail, so that its message stays in that user's journal.
  await expect(hosts[0]?.onSignal(signal)).rejects.toThrow('no call runtime');
});
