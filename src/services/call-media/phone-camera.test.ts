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
