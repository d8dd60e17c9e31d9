import type * as Phones from './sfu-media';
import { createSilentRoom } from './silent-room/silent-room';
import { microphone, startSilentDevice } from './silent-room/silent-track';

export * from './sfu-media.names';
export type * from './sfu-media.types';

/** Does nothing, because calls in Node connect without sound. */
export function registerMediaGlobals(): void {}
export const hasPeerConnection = () => true;
export async function loadSfuMedia(): Promise<void> {}

export const createKeyProvider: typeof Phones.createKeyProvider = () => ({
  async setKey() {},
  dispose() {},
});
export const createSfuRoom: typeof Phones.createSfuRoom = (_keys, ticketName) =>
  createSilentRoom(ticketName);

export const createLocalAudioTrack: typeof Phones.createLocalAudioTrack = async () => {
  await microphone.start();
  return startSilentDevice('audio');
};
export const createLocalVideoTrack: typeof Phones.createLocalVideoTrack = async () =>
  startSilentDevice('video');

export const loadAudioSession: typeof Phones.loadAudioSession = async () => ({
  async start() {},
  async stop() {},
  async selectOutput() {},
  hasHeadset: async () => false,
});
