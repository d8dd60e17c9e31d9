import type * as Phones from './on-device-translation';

/** No browser offers translation to all pages. */
export const loadOnDeviceTranslator: typeof Phones.loadOnDeviceTranslator = async () => null;
