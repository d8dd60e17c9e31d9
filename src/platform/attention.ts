import { appState } from './app-state';

/** Whether somebody looks at the app. At a desk it may be seen while they work in another window. */
export const attention = {
  isHere: (): boolean => appState.current === 'active',

  /** Called whenever somebody comes back. Gives the function that ends it. */
  onReturn: (listener: () => void): (() => void) =>
    appState.subscribe((state) => {
      if (state === 'active') listener();
    }),
};
