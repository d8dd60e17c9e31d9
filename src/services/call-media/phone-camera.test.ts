import type * as LiveKit from 'livekit-client';
import { expect, test, vi } from 'vitest';

vi.mock('react-native', () => ({ Platform: { OS: 'android' } }));
vi.mock('@/platform/media/sound-mode', () => ({}));
vi.mock('@livekit/react-native-webrtc', () => ({
  RTCFrameCryptorFactory: { createDefaultKeyProvider: () => ({}) },
}));
vi.mock('@livekit/react-native', () => ({
  registerGlobals: () => vi.stubGlobal('RTCPeerConnection', EventTarget),
  setupIOSAudioManagement() {},
}));

test('phones send their camera in three sizes, of which a small picture needs the smallest', async () => {
  vi.stubGlobal('navigator', { product: 'ReactNative', userAgent: 'ReactNative' });
  const { createKeyProvider, createSfuRoom } = await import('@/platform/calls/phone-rooms.ts');
  const room = createSfuRoom(createKeyProvider(), 'ann') as unknown as LiveKit.Room;

  const { videoPublisher } = Reflect.get(room, 'slots');
  const camera = {
    source: 'camera',
    mediaStreamTrack: {},
    waitForDimensions: async () => ({ width: 1280, height: 720 }),
  };
  const sizes = await videoPublisher.prepare(camera, { ...room.options.publishDefaults }, {});
  expect(sizes).toMatchObject([
    { scaleResolutionDownBy: 4 },
    { scaleResolutionDownBy: 2 },
    { scaleResolutionDownBy: 1 },
  ]);
});

test('a camera that was turned round or stopped leaves nothing behind', async () => {
  const held = new Set<object>();
  class Picture extends EventTarget {
    kind = 'video';
    readyState = 'live';
    getConstraints = () => ({});
    getSettings = () => ({});
    applyConstraints = async () => {};
    stop = () => {
      this.readyState = 'ended';
    };
    release = () => held.delete(this);
  }
  /** Happens while the camera starts. */
  let endCall = () => {};
  const getUserMedia = async () => {
    endCall();
    const picture = new Picture();
    held.add(picture);
    return { getTracks: () => [picture] };
  };
  vi.stubGlobal('MediaStream', class {});
  vi.stubGlobal('navigator', { product: 'ReactNative', mediaDevices: { getUserMedia } });
  const { createLocalVideoTrack } = await import('@/platform/calls/phone-rooms.ts');

  const camera = await createLocalVideoTrack();
  await camera.restartTrack({ facingMode: 'environment' });
  expect(held).toEqual(new Set([camera.mediaStreamTrack]));
  await camera.mute();
  expect(held.size).toBe(1);
  endCall = camera.stop;
  await camera.unmute();
  expect(held.size).toBe(0);
});
