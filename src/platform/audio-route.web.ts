import { CodedError } from '@/lib/errors';
import type * as Phones from './audio-route';

/** A page can't change where its sound plays. Users choose that in the browser or the system. */
export const choosesAudioOutput: typeof Phones.choosesAudioOutput = false;

export const requireAudioRoute: typeof Phones.requireAudioRoute = () => {
  throw new CodedError('ERR_AUDIO_ROUTE_MISSING', 'Browsers have no audio route to choose.');
};
