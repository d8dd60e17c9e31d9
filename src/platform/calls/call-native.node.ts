import type * as Phones from './call-native';

export const callService: typeof Phones.callService = null;

export const ringtone: typeof Phones.ringtone = { start: async () => {}, stop: async () => {} };

export const ringback: typeof Phones.ringback = {
  start: async () => {},
  setSpeaker: async () => {},
  stop: async () => {},
};
