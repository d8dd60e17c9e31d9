import { useEffect, useRef, useState } from 'react';

interface Shown {
  message: string;
  kind: 'ok' | 'err';
  /** In milliseconds, from the start of the fade-in to the start of the fade-out. */
  duration: number;
  timesShown: number;
}

type Look = Partial<Pick<Shown, 'kind' | 'duration'>>;

/** How long a toast has for fading out, before it is removed. */
const FADE_MS = 300;

/** Returns the props for a screen's `Toast`, and the function that shows a message in it. */
export function useToast(usualMs = 1200) {
  const [toast, setToast] = useState<Shown>();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  function show(message: string, { kind = 'ok', duration = usualMs }: Look = {}): void {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setToast(undefined), duration + FADE_MS);
    setToast((before) => ({ message, kind, duration, timesShown: (before?.timesShown ?? 0) + 1 }));
  }

  return [toast, show] as const;
}

export type ShowToast = ReturnType<typeof useToast>[1];

/** For messages that appear nowhere else on the page, so the user needs time to read them. */
export const NOTICE_MS = 2400;

/** For errors, which take longer to read. */
export const FAILURE = { kind: 'err', duration: 2000 } as const;

/** For errors that say in several sentences what was done and what wasn't. */
export const LONG_FAILURE = { kind: 'err', duration: 5000 } as const;
