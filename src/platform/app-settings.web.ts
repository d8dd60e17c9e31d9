import type * as Phones from './app-settings';

export const openAppSettings: typeof Phones.openAppSettings = async () => {};

export const HAS_APP_SETTINGS: typeof Phones.HAS_APP_SETTINGS = false;
