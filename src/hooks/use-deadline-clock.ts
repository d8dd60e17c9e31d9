import { useEffect, useState } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { wait } from '@/lib/wait';

/**
 * An extra wait, because a timer may fire slightly before the server's time has reached the
 * deadline.
 */
const SLACK_MS = 20;

/** Returns the server's time. It is updated each time one of the deadlines has passed. */
export function useDeadlineClock(deadlines: readonly (number | undefined)[]): number {
  const [now, setNow] = useState(serverTimeNow);
  const next = Math.min(
    ...(deadlines.filter((time) => time !== undefined && time > now) as number[]),
  );

  useEffect(() => {
    if (next === Number.POSITIVE_INFINITY) return;
    const closing = new AbortController();
    // Timers can't take longer than 24 days. If the deadline is later, the new `now` runs this
    // effect again, which waits for the rest.
    void wait(next - serverTimeNow() + SLACK_MS, closing.signal).then(() => {
      if (!closing.signal.aborted) setNow(serverTimeNow());
    });
    return () => closing.abort();
  }, [next, now]);

  return now;
}
