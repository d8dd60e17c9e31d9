import { useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';

let needed = createSnapshot(false);

/** Lets the wallet kit show its windows until the app ends. */
export function requireWalletKit(): void {
  if (!needed.get()) needed.set(true);
}

export const isWalletKitNeeded = (): boolean => needed.get();

export const useWalletKitNeeded = (): boolean =>
  useSyncExternalStore(needed.subscribe, isWalletKitNeeded);

export function __resetWalletKitForTest(): void {
  needed = createSnapshot(false);
}
