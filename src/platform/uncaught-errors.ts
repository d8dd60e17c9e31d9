/** The previous error handler still runs, after the listener. */
export function onUncaughtError(listener: (error: unknown, fatal: boolean) => void): void {
  const before = ErrorUtils.getGlobalHandler();
  ErrorUtils.setGlobalHandler((error, fatal) => {
    listener(error, fatal ?? false);
    before?.(error, fatal);
  });
}

export interface RejectionListeners {
  onUnhandled: (id: number, error: unknown) => void;
  /** Called if a rejection is handled after `onUnhandled` has reported it. */
  onHandledLate: (id: number) => void;
}

interface RejectionTracker {
  enablePromiseRejectionTracker?(options: {
    allRejections: boolean;
    onUnhandled: RejectionListeners['onUnhandled'];
    onHandled: RejectionListeners['onHandledLate'];
  }): void;
}

export function onUnhandledRejection({ onUnhandled, onHandledLate }: RejectionListeners): void {
  (HermesInternal as RejectionTracker | null)?.enablePromiseRejectionTracker?.({
    allRejections: true,
    onUnhandled,
    onHandled: onHandledLate,
  });
}
