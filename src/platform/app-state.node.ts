import type * as Phones from './app-state';

export const appState: typeof Phones.appState = { current: 'active', subscribe: () => () => {} };
