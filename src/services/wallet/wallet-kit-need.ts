import { useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';

let needed = createSnapshot(false);

/**
 * Called when a screen may need a wallet. From then on, `WalletKitRootHost` renders the wallet
 * kit's windows.
 */
export function requireWalletKit(): void {
  if (!needed.get()) needed.set(true);
}

export const isWalletKitNeeded = (): boolean => needed.get();

export const useWalletKitNeeded = (): boolean =>
  useSyncExternalStore(needed.subscribe, isWalletKitNeeded);

export function __resetWalletKitForTest(): void {
  needed = createSnapshot(false);
}
