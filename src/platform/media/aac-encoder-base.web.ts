import { loaded } from './audio-encoder.web';

/**
 * The members that the AAC encoder imports from the package that loads it. `metro.config.cjs`
 * redirects its import to this file.
 */
export const { CustomAudioEncoder, EncodedPacket, Logging, registerEncoder } =
  loaded.mediabunny as typeof import('mediabunny');
