import type * as Phones from './page-end';

/**
 * Firefox closes all sockets of a page before `pagehide`, so that nothing could be sent any more.
 * There, the listener is called when the user is about to leave. If the browser first asks them
 * whether to leave, that is too early, because they may stay.
 */
const isEarly = /Firefox/.test(navigator.userAgent);

export const onPageEnd: typeof Phones.onPageEnd = (listener) => {
  const goesAway = (event: Event) => event.defaultPrevented || listener();
  addEventListener('pagehide', listener);
  if (isEarly) addEventListener('beforeunload', goesAway);
  return () => {
    removeEventListener('pagehide', listener);
    removeEventListener('beforeunload', goesAway);
  };
};
