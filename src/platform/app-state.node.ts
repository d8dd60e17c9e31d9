import { createListeners } from '@/lib/listeners';
import type * as Phones from './app-state';

const listeners = createListeners<[Phones.AppState]>('[app-state]');

/** The environment may say that the system has started the app without a screen. */
let current: Phones.AppState =
  process.env.MESSENGER_APP_STATE === 'background' ? 'background' : 'active';

export const appState: typeof Phones.appState = {
  get current() {
    return current;
  },
  subscribe: listeners.add,
};

/** What a user does on a phone: nothing else changes it. */
export function setAppState(state: Phones.AppState): void {
  if (state === current) return;
  current = state;
  listeners.tell(state);
}
