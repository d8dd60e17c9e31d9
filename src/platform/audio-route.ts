import { chosenAudioOutput, watchAudioOutput } from './calls/audio-output';

export interface AudioRoute {
  /** Resolves to "speaker", "earpiece", the name of another output, or "unknown". */
  getRoute(): Promise<string>;
  /** Returns the function that stops watching. */
  watch(listener: (route: string) => void): () => void;
}

export const choosesAudioOutput: boolean = true;

/** Tells which output plays the sound. Throws where the app can't find out. */
export function requireAudioRoute(): AudioRoute {
  return {
    getRoute: async () => chosenAudioOutput(),
    watch: (listener) => watchAudioOutput(() => listener(chosenAudioOutput())),
  };
}
