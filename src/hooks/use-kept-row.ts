import { createContext, useContext, useEffect } from 'react';

/**
 * A list draws only the rows around its page. This keeps what is there, until the function that it
 * gives is called.
 */
export const KeepRows = createContext<() => () => void>(() => () => {});

/** For what a row opens over the whole screen: new rows must not push that row away meanwhile. */
export function useKeptRow(isOpen: boolean): void {
  const keepRows = useContext(KeepRows);
  useEffect(() => (isOpen ? keepRows() : undefined), [isOpen, keepRows]);
}
