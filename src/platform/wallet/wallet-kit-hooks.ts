import { createContext, useContext, useSyncExternalStore } from 'react';
import type { WalletKit, WalletKitSnapshot } from '@/services/wallet/wallet-kit';

/**
 * Provided by `WalletKitBoundary`. Screens can import these hooks without loading the wallet kit.
 */
export const WalletKitContext = createContext<WalletKit | null>(null);

/** Returns the wallet kit itself, to open its list of wallets and wait for the result. */
export function useWalletKit(): WalletKit {
  const kit = useContext(WalletKitContext);
  if (!kit) throw new Error('The hooks of the wallet kit work inside WalletKitBoundary only.');
  return kit;
}

function useKitSnapshot(): WalletKitSnapshot {
  const { subscribe, getSnapshot } = useWalletKit();
  return useSyncExternalStore(subscribe, getSnapshot);
}

export function useAppKit(): Pick<WalletKit, 'open' | 'disconnect'> {
  return useWalletKit();
}

export function useAppKitState(): { isOpen: boolean } {
  return useKitSnapshot();
}

export const useAccount = (): WalletKitSnapshot['account'] => useKitSnapshot().account;
export const useProvider = (): WalletKitSnapshot['provider'] => useKitSnapshot().provider;
export const useWalletInfo = (): WalletKitSnapshot['wallet'] => useKitSnapshot().wallet;

/**
 * The state of the wallet connection and of the list of wallets, with the functions that open the
 * list and end the connection.
 */
export type WalletKitState = Pick<WalletKitSnapshot, 'isOpen' | 'account' | 'provider' | 'wallet'> &
  Pick<WalletKit, 'open' | 'disconnect'>;
