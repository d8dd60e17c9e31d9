import { useEffect, useRef, useState } from 'react';

/** Longer than a toast takes to fade in, to be read and to fade out. */
const NOTICE_MS = 2700;

/** A message for a toast. Each call shows it anew. */
export function useNotice(): [notice: string | undefined, show: (text: string) => void] {
  const [notice, setNotice] = useState<string>();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  return [
    notice,
    (text) => {
      clearTimeout(timer.current);
      timer.current = setTimeout(() => setNotice(undefined), NOTICE_MS);
      setNotice(text);
    },
  ];
}
