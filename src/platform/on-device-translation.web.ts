import type * as Phones from './on-device-translation';

/** Most browsers have no translator that pages can use. */
export const loadOnDeviceTranslator: typeof Phones.loadOnDeviceTranslator = async () => null;
