import type * as Phones from './uncaught-errors';

/** No error is fatal here, because the page continues after each of them. */
export const onUncaughtError: typeof Phones.onUncaughtError = (listener) => {
  addEventListener('error', ({ error, message }) => listener(error ?? message, false));
};

export const onUnhandledRejection: typeof Phones.onUnhandledRejection = (listeners) => {
  const ids = new WeakMap<Promise<unknown>, number>();
  let lastId = 0;
  addEventListener('unhandledrejection', ({ promise, reason }) => {
    ids.set(promise, ++lastId);
    listeners.onUnhandled(lastId, reason);
  });
  addEventListener('rejectionhandled', ({ promise }) => {
    const id = ids.get(promise);
    if (id !== undefined) listeners.onHandledLate(id);
  });
};
