import { useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';

const minutes = createSnapshot(0);
let watchers = 0;
let timer: ReturnType<typeof setInterval> | undefined;

/** Draws the caller again as time goes by: what was today is yesterday, and a mute ends. */
export function useEveryMinute(): void {
  useSyncExternalStore(subscribe, minutes.get);
}

/** All callers share one timer. */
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
