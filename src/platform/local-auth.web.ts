import type * as Phones from './local-auth';

export const localAuth: typeof Phones.localAuth = null;
