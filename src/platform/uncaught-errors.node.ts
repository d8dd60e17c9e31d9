import type * as Phones from './uncaught-errors';

export const onUncaughtError: typeof Phones.onUncaughtError = (listener) => {
  process.on('uncaughtExceptionMonitor', (error, origin) => {
    if (origin === 'uncaughtException') listener(error, true);
  });
};

/** The first unhandled rejection ends the process, so `onHandledLate` is never called. */
export const onUnhandledRejection: typeof Phones.onUnhandledRejection = ({ onUnhandled }) => {
  process.on('uncaughtExceptionMonitor', (error, origin) => {
    if (origin === 'unhandledRejection') onUnhandled(1, error);
  });
};
