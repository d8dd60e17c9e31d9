import type * as Phones from './keep-page';

const ask = (event: Event) => event.preventDefault();
/** Runs first, so that others know whether the browser asks. */
const FIRST = { capture: true };
let writes = 0;

export const keepPageFor: typeof Phones.keepPageFor = (write) => {
  writes += 1;
  addEventListener('beforeunload', ask, FIRST);
  const end = () => {
    writes -= 1;
    if (writes === 0) removeEventListener('beforeunload', ask, FIRST);
  };
  write.then(end, end);
};
