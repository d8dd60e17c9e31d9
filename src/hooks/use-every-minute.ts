import { useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';

const minutes = createSnapshot(0);
let watchers = 0;
let timer: ReturnType<typeof setInterval> | undefined;

/**
 * Renders the component again every minute, because texts such as "today" and temporary mutes
 * expire.
 */
export function useEveryMinute(): void {
  useSyncExternalStore(subscribe, minutes.get);
}

/** All components share one timer. */
function subscribe(redraw: () => void): () => void {
  const unsubscribe = minutes.subscribe(redraw);
  watchers += 1;
  if (watchers === 1) timer = setInterval(() => minutes.set(minutes.get() + 1), 60_000);
  return () => {
    unsubscribe();
    watchers -= 1;
    if (watchers === 0) clearInterval(timer);
  };
}
