import { CodedError } from '@/lib/errors';
import type * as Phones from './audio-route';

/** Browsers play through the output that their user has chosen there. */
export const choosesAudioOutput: typeof Phones.choosesAudioOutput = false;

export const requireAudioRoute: typeof Phones.requireAudioRoute = () => {
  throw new CodedError('ERR_AUDIO_ROUTE_MISSING', 'Browsers have no audio route to choose.');
};
