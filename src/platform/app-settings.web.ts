import type * as Phones from './app-settings';

export const openAppSettings: typeof Phones.openAppSettings = async () => {};
