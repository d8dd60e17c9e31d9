import { useLayoutEffect, useRef, useState } from 'react';

// biome-ignore lint/suspicious/noExplicitAny: Parameters stand where only `any` fits them all.
type Handlers = Record<string, (...args: any[]) => unknown>;

/** The same functions for good, which always call the latest ones: long lists stay as they are. */
export function useLasting<T extends Handlers>(handlers: T): T {
  const latest = useRef(handlers);
  useLayoutEffect(() => {
    latest.current = handlers;
  });
  const [lasting] = useState(() =>
    Object.fromEntries(
      Object.keys(handlers).map((name) => [
        name,
        (...args: unknown[]) => latest.current[name]?.(...args),
      ]),
    ),
  );
  return lasting as T;
}
