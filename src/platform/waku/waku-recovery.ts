/**
 * Tells when subscriptions deliver again, so that what was missed can be fetched: at the first topic
 * of a burst of subscribing, and at its end when others have followed.
 */
export function createSubscriptionRecovery(notify: () => void) {
  let pending = 0;
  let confirmations = 0;

  return {
    /** For each task of the burst. Call the result when the task is through. */
    begin(): () => void {
      pending += 1;
      return () => {
        pending -= 1;
        if (pending > 0) return;
        if (confirmations > 1) notify();
        confirmations = 0;
      };
    },

    /** A topic delivers that didn't before. */
    confirmed(): void {
      confirmations += 1;
      if (confirmations === 1) notify();
    },
  };
}
