import { useEffect, useState } from 'react';
import { serverTimeNow } from '@/core/server-clock';

/** Added to the timer, so that the second has certainly passed when it fires. */
const SLACK_MS = 20;

/** Milliseconds since `startedAt`, which is in server time. Updates every second. */
export function useCallElapsed(startedAt: number | undefined): number {
  const [now, setNow] = useState(serverTimeNow);
  const elapsed = startedAt ? Math.max(0, now - startedAt) : 0;

  useEffect(() => {
    if (!startedAt) return;
    let timer: ReturnType<typeof setTimeout>;
    function tick(): void {
      const time = serverTimeNow();
      setNow(time);
      timer = setTimeout(tick, 1000 - (Math.max(0, time - (startedAt ?? 0)) % 1000) + SLACK_MS);
    }
    tick();
    return () => clearTimeout(timer);
  }, [startedAt]);

  return elapsed;
}
