import type * as Phones from './network';

export const watchNetwork: typeof Phones.watchNetwork = (listener) => {
  const report = () =>
    listener({
      type: navigator.onLine ? 'unknown' : 'none',
      isConnected: navigator.onLine,
      isInternetReachable: navigator.onLine ? null : false,
      ipAddress: '',
      subnet: '',
    });
  window.addEventListener('online', report);
  window.addEventListener('offline', report);
  report();
  return () => {
    window.removeEventListener('online', report);
    window.removeEventListener('offline', report);
  };
};
