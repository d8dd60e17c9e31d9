import type * as Phones from './device-info';

export const deviceInfo: typeof Phones.deviceInfo = {
  osName: null,
  osVersion: null,
  modelName: null,
};
