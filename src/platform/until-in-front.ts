import { appState } from './app-state';

/** Resolves when the app is in front. If it already is, at once. */
export const untilInFront = (): Promise<void> =>
  new Promise((resolve) => {
    if (appState.current === 'active') return resolve();
    const stop = appState.subscribe((state) => {
      if (state !== 'active') return;
      stop();
      resolve();
    });
  });
