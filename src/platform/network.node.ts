import type * as Phones from './network';

export const watchNetwork: typeof Phones.watchNetwork = (listener) => {
  listener({
    type: 'unknown',
    isConnected: null,
    isInternetReachable: null,
    ipAddress: '',
    subnet: '',
  });
  return () => {};
};
