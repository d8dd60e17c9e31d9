import { useEffect, useState } from 'react';

/**
 * Aborts when the screen closes. Work that the screen has started must not show anything after
 * that.
 */
export function useScreenSignal(): AbortSignal {
  const [open] = useState(() => new AbortController());
  useEffect(() => () => open.abort(), [open]);
  return open.signal;
}
