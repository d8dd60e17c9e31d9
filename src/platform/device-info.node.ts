import type * as Phones from './device-info';

/** All values are `null`, because Node runs on no device that users would recognise in a list. */
export const deviceInfo: typeof Phones.deviceInfo = {
  osName: null,
  osVersion: null,
  modelName: null,
};
