import { type AppStateStatus, AppState as Phone } from 'react-native';

/**
 * "inactive" occurs only on iPhones: the app is visible, but covered by a dialog of the system, for
 * example.
 */
export type AppState = 'active' | 'inactive' | 'background';

/** Whether the app is in front. In the browser a hidden page counts as in the background. */
export const appState = {
  get current(): AppState {
    return toAppState(Phone.currentState);
  },

  /** Calls the listener on each change. Returns the function that unsubscribes. */
  subscribe(listener: (state: AppState) => void): () => void {
    const subscription = Phone.addEventListener('change', (state) => listener(toAppState(state)));
    return () => subscription.remove();
  },
};

/** React Native's type also names states that an app never has, such as "extension". */
const toAppState = (state: AppStateStatus): AppState =>
  state === 'active' || state === 'background' ? state : 'inactive';
