/**
 * Notifies the app when a relay has accepted subscriptions, so that it can fetch the messages it
 * missed before. Several topics are usually subscribed together: the app is notified after the
 * first one, and again at the end if more have followed.
 */
export function createSubscriptionRecovery(notify: () => void) {
  let pending = 0;
  let confirmations = 0;

  return {
    /**
     * Notes that a topic is queued to be subscribed or unsubscribed. Call the returned function
     * when that has succeeded or failed.
     */
    begin(): () => void {
      pending += 1;
      return () => {
        pending -= 1;
        if (pending > 0) return;
        if (confirmations > 1) notify();
        confirmations = 0;
      };
    },

    /** Notes that a relay has accepted a subscription. Regular renewals don't count. */
    confirmed(): void {
      confirmations += 1;
      if (confirmations === 1) notify();
    },
  };
}
