import { loaded } from './audio-encoder.web';

/**
 * `metro.config.cjs` gives this file to the AAC encoder instead of the package `mediabunny`, which
 * would otherwise be loaded with the first page. These are all the members that the encoder
 * imports.
 */
export const { CustomAudioEncoder, EncodedPacket, Logging, registerEncoder } =
  loaded.mediabunny as typeof import('mediabunny');
