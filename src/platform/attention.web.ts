import type * as Phones from './attention';

/**
 * Whether this is a computer, where the user can work in another window while the page is visible.
 */
const isDesk = (): boolean => matchMedia('(pointer: fine)').matches;

export const attention: typeof Phones.attention = {
  isHere: () => !document.hidden && (document.hasFocus() || !isDesk()),

  onReturn(listener) {
    const life = new AbortController();
    const report = () => {
      if (attention.isHere()) listener();
    };
    document.addEventListener('visibilitychange', report, { signal: life.signal });
    window.addEventListener('focus', report, { signal: life.signal });
    return () => life.abort();
  },
};
