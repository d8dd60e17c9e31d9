import type * as Phones from './app-lock-privacy';

export const configureLockPrivacy: typeof Phones.configureLockPrivacy = async () => {};
