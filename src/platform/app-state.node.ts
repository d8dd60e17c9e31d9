import { createListeners } from '@/lib/listeners';
import type * as Phones from './app-state';

const listeners = createListeners<[Phones.AppState]>('[app-state]');

/**
 * On a phone, a push can start the app in the background. In Node, an environment variable
 * simulates that.
 */
let current: Phones.AppState =
  process.env.MESSENGER_APP_STATE === 'background' ? 'background' : 'active';

export const appState: typeof Phones.appState = {
  get current() {
    return current;
  },
  subscribe: listeners.add,
};

/** Simulates a user who leaves the app or comes back. Nothing else changes the state in Node. */
export function setAppState(state: Phones.AppState): void {
  if (state === current) return;
  current = state;
  listeners.tell(state);
}
