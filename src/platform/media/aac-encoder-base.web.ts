import { loaded } from './audio-encoder.web';

/** What the AAC encoder takes from the package that loads it. See metro.config.cjs. */
export const { CustomAudioEncoder, EncodedPacket, Logging, registerEncoder } =
  loaded.mediabunny as typeof import('mediabunny');
