/** What handled such errors before still does, after the listener. */
export function onUncaughtError(listener: (error: unknown, fatal: boolean) => void): void {
  const before = ErrorUtils.getGlobalHandler();
  ErrorUtils.setGlobalHandler((error, fatal) => {
    listener(error, fatal ?? false);
    before?.(error, fatal);
  });
}

export interface RejectionListeners {
  onUnhandled: (id: number, error: unknown) => void;
  /** Somebody took care of it after all. */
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
