import { createContext, useContext, useEffect } from 'react';

/**
 * A list draws only the rows around its visible part. This function keeps the current rows drawn
 * until the returned function is called.
 */
export const KeepRows = createContext<() => () => void>(() => () => {});

/**
 * Keeps a row drawn while it has something open over the whole screen. Otherwise new rows could
 * remove it from the list.
 */
export function useKeptRow(isOpen: boolean): void {
  const keepRows = useContext(KeepRows);
  useEffect(() => (isOpen ? keepRows() : undefined), [isOpen, keepRows]);
}
