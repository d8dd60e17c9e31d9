import { chosenAudioOutput, watchAudioOutput } from './calls/audio-output';

export interface AudioRoute {
  /** "speaker", "earpiece", another output, or "unknown". */
  getRoute(): Promise<string>;
  /** Gives the function that ends it. */
  watch(listener: (route: string) => void): () => void;
}

export const choosesAudioOutput: boolean = true;

/** Where the sound comes out. Fails where the app can't know. */
export function requireAudioRoute(): AudioRoute {
  return {
    getRoute: async () => chosenAudioOutput(),
    watch: (listener) => watchAudioOutput(() => listener(chosenAudioOutput())),
  };
}
