import type * as Phones from './on-device-translation';

/** No browser has a translator that every page may use. */
export const loadOnDeviceTranslator: typeof Phones.loadOnDeviceTranslator = async () => null;
