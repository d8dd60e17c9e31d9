/**
 * Notifies the app when subscriptions deliver again, so that it can fetch missed messages. Several
 * topics are usually subscribed together: the app is notified after the first one, and again at the
 * end if more have followed.
 */
export function createSubscriptionRecovery(notify: () => void) {
  let pending = 0;
  let confirmations = 0;

  return {
    /**
     * Notes that a subscription is queued. Call the returned function when it has succeeded or
     * failed.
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

    /** Notes that a topic delivers messages again. */
    confirmed(): void {
      confirmations += 1;
      if (confirmations === 1) notify();
    },
  };
}
