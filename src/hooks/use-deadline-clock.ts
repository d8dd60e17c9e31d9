import { useEffect, useState } from 'react';
import { serverTimeNow } from '@/core/server-time';
import { wait } from '@/lib/wait';

/** The timer's clock is not quite the server's. */
const SLACK_MS = 20;

/** The server's time, and a new one whenever one of these times has come. */
export function useDeadlineClock(deadlines: readonly (number | undefined)[]): number {
  const [now, setNow] = useState(serverTimeNow);
  const next = Math.min(
    ...(deadlines.filter((time) => time !== undefined && time > now) as number[]),
  );

  useEffect(() => {
    if (next === Number.POSITIVE_INFINITY) return;
    const closing = new AbortController();
    // For one that is too far away for a timer, `now` starts another.
    void wait(next - serverTimeNow() + SLACK_MS, closing.signal).then(() => {
      if (!closing.signal.aborted) setNow(serverTimeNow());
    });
    return () => closing.abort();
  }, [next, now]);

  return now;
}
