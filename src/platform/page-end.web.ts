import { isPageKept } from './keep-page.web';
import type * as Phones from './page-end';

/**
 * Firefox closes all sockets of a page before `pagehide`, so that nothing could be sent any more.
 * There, the listener is already called when the user is about to leave, unless the browser first
 * asks them whether they want to.
 */
const isEarly = /Firefox/.test(navigator.userAgent);

export const onPageEnd: typeof Phones.onPageEnd = (listener) => {
  const goesAway = () => isPageKept() || listener();
  addEventListener('pagehide', listener);
  if (isEarly) addEventListener('beforeunload', goesAway);
  return () => {
    removeEventListener('pagehide', listener);
    removeEventListener('beforeunload', goesAway);
  };
};
