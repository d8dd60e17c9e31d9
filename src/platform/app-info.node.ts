import type * as Phones from './app-info';

export const appInfo: typeof Phones.appInfo = { platform: 'web', version: null, build: null };
