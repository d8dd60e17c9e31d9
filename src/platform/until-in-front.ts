import { appState } from './app-state';

/** At once, if somebody sees the app already. */
export const untilInFront = (): Promise<void> =>
  new Promise((resolve) => {
    if (appState.current === 'active') return resolve();
    const stop = appState.subscribe((state) => {
      if (state !== 'active') return;
      stop();
      resolve();
    });
  });
