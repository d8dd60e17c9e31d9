import { loaded } from './audio-encoder.web';

/**
 * Replaces the package `mediabunny` for the AAC encoder, which `metro.config.cjs` arranges. These
 * are all the members that the encoder imports.
 */
export const { CustomAudioEncoder, EncodedPacket, Logging, registerEncoder } =
  loaded.mediabunny as typeof import('mediabunny');
