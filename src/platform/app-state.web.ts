import type * as Phones from './app-state';

export const appState: typeof Phones.appState = {
  get current() {
    return document.hidden ? 'background' : 'active';
  },

  subscribe(listener) {
    const report = () => listener(appState.current);
    document.addEventListener('visibilitychange', report);
    return () => document.removeEventListener('visibilitychange', report);
  },
};
