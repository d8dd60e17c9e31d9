import { appState } from './app-state';

/**
 * Whether the user is looking at the app. On a computer the app may be visible while its user works
 * in another window.
 */
export const attention = {
  isHere: (): boolean => appState.current === 'active',

  /**
   * Calls the listener whenever the user comes back to the app. Returns the function that
   * unsubscribes.
   */
  onReturn: (listener: () => void): (() => void) =>
    appState.subscribe((state) => {
      if (state === 'active') listener();
    }),
};
