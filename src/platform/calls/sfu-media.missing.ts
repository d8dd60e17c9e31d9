/** Stands where there are no media. Loading it never fails, using it does. */

import { CodedError } from '@/lib/errors';
import type {
  SfuAudioSession,
  SfuEncryptionManager,
  SfuKeyProvider,
  SfuLocalTrack,
  SfuRoom,
  SfuTransport,
} from './sfu-media.types';

export * from './sfu-media.names';
export type * from './sfu-media.types';

function fail(): never {
  throw new CodedError('ERR_MEDIA_MISSING', 'This build has no packages for calls.');
}

export const registerMediaGlobals = (): void => fail();
export const hasPeerConnection = (): boolean => false;

/** Comes before keys and rooms are made. */
export const loadSfuMedia = async (): Promise<void> => fail();

export const createKeyProvider = (_options: { failureTolerance: number }): SfuKeyProvider => fail();
export const createEncryptionManager = (_keys: SfuKeyProvider): SfuEncryptionManager => fail();
export const createSfuRoom = (_keys: SfuKeyProvider, _encryption: SfuEncryptionManager): SfuRoom =>
  fail();
export const createLocalAudioTrack = async (): Promise<SfuLocalTrack> => fail();
export const createLocalVideoTrack = async (): Promise<SfuLocalTrack> => fail();
export const loadAudioSession = async (): Promise<SfuAudioSession> => fail();

export const sfuTransports = (
  _room: SfuRoom,
): { publisher: SfuTransport | null; subscriber: SfuTransport | null } => fail();
/** Gives the function that ends it. */
export const onSfuTransports = (_room: SfuRoom, _listener: () => void): (() => void) => fail();
