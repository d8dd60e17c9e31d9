import type * as Phones from './on-device-translation';

export const loadOnDeviceTranslator: typeof Phones.loadOnDeviceTranslator = async () => null;
