import type * as Phones from './page-end';

export const onPageEnd: typeof Phones.onPageEnd = (listener) => {
  addEventListener('pagehide', listener);
  return () => removeEventListener('pagehide', listener);
};
