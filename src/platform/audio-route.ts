import { chosenAudioOutput, watchAudioOutput } from './calls/audio-output';

export interface AudioRoute {
  /** Resolves to "speaker" or "earpiece", or to "unknown" until an output has been chosen. */
  getRoute(): Promise<string>;
  /** Returns the function that stops watching. */
  watch(listener: (route: string) => void): () => void;
}

export const choosesAudioOutput: boolean = true;

/** Tells which output was last chosen, by the app or the user. Throws in browsers. */
export function requireAudioRoute(): AudioRoute {
  return {
    getRoute: async () => chosenAudioOutput(),
    watch: (listener) => watchAudioOutput(() => listener(chosenAudioOutput())),
  };
}
