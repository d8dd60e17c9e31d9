import { useEffect, useState } from 'react';

/** Aborted when the screen has gone, after which nothing that it began may show. */
export function useScreenSignal(): AbortSignal {
  const [open] = useState(() => new AbortController());
  useEffect(() => () => open.abort(), [open]);
  return open.signal;
}
