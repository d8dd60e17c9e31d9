import { type AppStateStatus, AppState as Phone } from 'react-native';

/** "inactive": still seen, but covered, as by a dialog of the system. Only on iPhones. */
export type AppState = 'active' | 'inactive' | 'background';

/** In the browser a hidden page is in the background. */
export const appState = {
  get current(): AppState {
    return toAppState(Phone.currentState);
  },

  /** Called on each change. Gives the function that ends it. */
  subscribe(listener: (state: AppState) => void): () => void {
    const subscription = Phone.addEventListener('change', (state) => listener(toAppState(state)));
    return () => subscription.remove();
  },
};

/** Before an iPhone's first report the state is unknown. */
const toAppState = (state: AppStateStatus): AppState =>
  state === 'active' || state === 'background' ? state : 'inactive';
