import type * as Phones from './device-info';

/** Nothing that people would recognise. */
export const deviceInfo: typeof Phones.deviceInfo = {
  osName: null,
  osVersion: null,
  modelName: null,
};
