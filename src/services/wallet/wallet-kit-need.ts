import { useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';

let needed = createSnapshot(false);

/** Lets the app show the wallet kit's windows from now on, until it ends. */
export function requireWalletKit(): void {
  if (!needed.get()) needed.set(true);
}

export const isWalletKitNeeded = (): boolean => needed.get();

export const useWalletKitNeeded = (): boolean =>
  useSyncExternalStore(needed.subscribe, isWalletKitNeeded);

export function __resetWalletKitForTest(): void {
  needed = createSnapshot(false);
}
