import type * as Phones from './keep-page';

const ask = (event: Event) => event.preventDefault();
let writes = 0;

/** Whether the browser would ask now, so that whoever is about to leave may still stay. */
export const isPageKept = (): boolean => writes > 0;

export const keepPageFor: typeof Phones.keepPageFor = (write) => {
  writes += 1;
  addEventListener('beforeunload', ask);
  const end = () => {
    writes -= 1;
    if (writes === 0) removeEventListener('beforeunload', ask);
  };
  write.then(end, end);
};
