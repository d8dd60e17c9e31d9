import { NativeModules } from 'react-native';
import { CodedError } from '@/lib/errors';
import type {
  CameraOptions,
  SfuAudioSession,
  SfuKeyProvider,
  SfuLocalTrack,
  SfuRoom,
} from './sfu-media.types';

export * from './sfu-media.names';
export type * from './sfu-media.types';

let loaded: typeof import('./phone-rooms') | undefined;

/**
 * Throws if this build lacks the native code for calls. Registers nothing, because `phone-rooms`
 * does that when it is loaded for the first call.
 */
export function registerMediaGlobals(): void {
  if (!hasPeerConnection()) {
    throw new CodedError('ERR_MEDIA_MISSING', 'This build has no native part for calls.');
  }
}

export const hasPeerConnection = (): boolean => Boolean(NativeModules.WebRTCModule);

/**
 * Loads the packages for calls, which the app doesn't need to start. Keys and rooms can only be
 * created afterwards.
 */
export async function loadSfuMedia(): Promise<void> {
  loaded ??= await import('./phone-rooms');
}

export const createKeyProvider = (): SfuKeyProvider => rooms().createKeyProvider();

/**
 * The keys must not be shared with another room. `ticketName` is this device's name in the room's
 * ticket, under which alone it sends.
 */
export const createSfuRoom = (keys: SfuKeyProvider, ticketName: string): SfuRoom =>
  rooms().createSfuRoom(keys, ticketName);

export async function createLocalAudioTrack(): Promise<SfuLocalTrack> {
  await loadSfuMedia();
  return rooms().createLocalAudioTrack();
}

export async function createLocalVideoTrack(options?: CameraOptions): Promise<SfuLocalTrack> {
  await loadSfuMedia();
  return rooms().createLocalVideoTrack(options);
}

export async function loadAudioSession(): Promise<SfuAudioSession> {
  await loadSfuMedia();
  return rooms().audioSession;
}

function rooms() {
  if (!loaded) throw new CodedError('ERR_MEDIA_NOT_LOADED', 'loadSfuMedia has to finish first');
  return loaded;
}
