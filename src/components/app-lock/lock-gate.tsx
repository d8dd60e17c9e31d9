import type { ReactNode } from 'react';

/** Hides the app while it is locked. There is no lock yet. */
export const LockGate = ({ children }: { children: ReactNode }) => children;
