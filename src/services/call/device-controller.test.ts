import { expect, test, vi } from 'vitest';
import { createDeviceController } from './device-controller';

function setUp() {
  const media = {
    setMicrophoneEnabled: vi.fn(async (_on: boolean) => {}),
    setCameraEnabled: vi.fn(async (_on: boolean, _facing?: string) => {}),
    switchCamera: vi.fn(async () => {}),
    setSpeakerphone: vi.fn(async (_on: boolean) => {}),
    hasHeadset: vi.fn(async () => false),
    getStats: async () => ({}),
  };
  const permissions = {
    ensureMicrophone: vi.fn(async () => true),
    ensureCamera: vi.fn(async () => true),
  };
  const notices: string[] = [];
  const devices = createDeviceController({
    media,
    permissions,
    notify: (text) => notices.push(text),
  });
  return { devices, media, permissions, notices };
}

/** Delays the mock's answer, so that a test can do something in the meantime. */
function heldBack(mock: ReturnType<typeof setUp>['permissions']['ensureMicrophone']) {
  let answer = (_granted: boolean) => {};
  mock.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  return (granted: boolean) => answer(granted);
}

test('a video call begins with microphone, loudspeaker and camera', async () => {
  const { devices, media } = setUp();
  await devices.start('video');
  expect(devices.getState()).toMatchObject({ micOn: true, cameraOn: true, audioOutput: 'speaker' });
  expect(media.setSpeakerphone).toHaveBeenCalledWith(true);

  await devices.start('video', { deferCamera: true, audioOutput: 'earpiece' });
  expect(devices.getState()).toMatchObject({ cameraOn: false, audioOutput: 'earpiece' });
});

test('a video call is heard in headphones, unless the loudspeaker is wanted', async () => {
  const { devices, media } = setUp();
  media.hasHeadset.mockResolvedValue(true);
  await devices.start('video');
  expect(devices.getState().audioOutput).toBe('earpiece');
  expect(media.setSpeakerphone).toHaveBeenLastCalledWith(false);

  await devices.start('video', { audioOutput: 'speaker' });
  expect(media.setSpeakerphone).toHaveBeenLastCalledWith(true);
});

test('whoever turns a camera on hears the call out loud, but for headphones', async () => {
  const { devices, media } = setUp();
  await devices.start('audio');
  await devices.leaveEar();
  expect(devices.getState().audioOutput).toBe('earpiece');

  await devices.setCamera(true);
  media.hasHeadset.mockResolvedValueOnce(true);
  await devices.leaveEar();
  expect(devices.getState().audioOutput).toBe('earpiece');
  await devices.leaveEar();
  expect(devices.getState().audioOutput).toBe('speaker');
  // iPhones don't report whether headphones are in use, so the loudspeaker must not be forced.
  expect(media.setSpeakerphone).toHaveBeenLastCalledWith(true, false);
});

test('what the user mutes while the microphone is asked for stays muted', async () => {
  const { devices, media, permissions } = setUp();
  const answer = heldBack(permissions.ensureMicrophone);
  const started = devices.start('audio');
  await devices.setMic(false);
  answer(true);
  await started;
  expect(devices.getState().micOn).toBe(false);
  expect(media.setMicrophoneEnabled).not.toHaveBeenCalledWith(true);
});

test('nothing of a call that is over turns a device on', async () => {
  const { devices, media, permissions } = setUp();
  const answer = heldBack(permissions.ensureMicrophone);
  const started = devices.start('video');
  await devices.stop();
  answer(true);
  await started;
  expect(media.setMicrophoneEnabled).not.toHaveBeenCalledWith(true);
  expect(media.setCameraEnabled).not.toHaveBeenCalledWith(true, 'front');
});

test('a refused microphone shows until the call is forgotten', async () => {
  const { devices, permissions } = setUp();
  permissions.ensureMicrophone.mockResolvedValue(false);
  await devices.start('audio');
  expect(devices.getState()).toMatchObject({ micOn: false, permissionDenied: 'microphone' });

  await devices.stop();
  expect(devices.getState().permissionDenied).toBe('microphone');
  devices.resetState();
  expect(devices.getState()).not.toHaveProperty('permissionDenied');
});

test('what a device refuses is taken back, and the user learns of it', async () => {
  const { devices, media, notices } = setUp();
  await devices.start('audio');
  const broken = new Error('busy');
  media.setMicrophoneEnabled.mockRejectedValueOnce(broken);
  await devices.toggleMic();
  media.setCameraEnabled.mockRejectedValueOnce(broken);
  await devices.toggleCamera();
  media.setSpeakerphone.mockRejectedValueOnce(broken);
  await devices.toggleAudioOutput();
  expect(devices.getState()).toMatchObject({
    micOn: true,
    cameraOn: false,
    audioOutput: 'earpiece',
  });
  expect(notices).toEqual(['麦克风切换失败', '摄像头切换失败']);
});

test('a camera that is turned off while it starts is no failure', async () => {
  const { devices, media, notices } = setUp();
  let refuse = (_error: Error) => {};
  media.setCameraEnabled.mockReturnValueOnce(
    new Promise((_, reject) => {
      refuse = reject;
    }),
  );
  const started = devices.setCamera(true);
  await Promise.resolve();
  await devices.setCamera(false);
  await devices.setCamera(true);
  refuse(new Error('not wanted'));
  await started;
  expect(devices.getState().cameraOn).toBe(true);
  expect(notices).toEqual([]);
});

test('a weak network turns the camera off, and only the user turns it on again', async () => {
  const { devices, notices } = setUp();
  await devices.onQuality('poor');
  await devices.onQuality('poor');
  await devices.start('video');
  for (const quality of ['poor', 'good', 'poor'] as const) await devices.onQuality(quality);
  expect(devices.getState().cameraOn).toBe(true);

  for (const quality of ['unknown', 'poor', 'excellent'] as const) await devices.onQuality(quality);
  expect(devices.getState()).toMatchObject({
    cameraOn: false,
    quality: 'audio-only',
    degraded: true,
  });
  expect(notices).toHaveLength(1);

  await devices.setCamera(true);
  expect(devices.getState()).toMatchObject({ quality: 'video', degraded: false });
});

test('with the camera off, the side is only chosen for later', async () => {
  const { devices, media } = setUp();
  await devices.switchCamera();
  expect(devices.getState().facing).toBe('back');
  expect(media.switchCamera).not.toHaveBeenCalled();
  await devices.setCamera(true);
  expect(media.setCameraEnabled).toHaveBeenLastCalledWith(true, 'back');
});
