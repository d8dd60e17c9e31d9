import { createContext, useContext, useSyncExternalStore } from 'react';
import type { WalletKit, WalletKitSnapshot } from '@/services/wallet/wallet-kit';

/** Given by `WalletKitBoundary`, so that screens needn't load the kit to name its hooks. */
export const WalletKitContext = createContext<WalletKit | null>(null);

/** The kit itself, to open its list and wait for what comes of it. */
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

/** All of it in one, for screens to hand on. */
export type WalletKitState = Pick<WalletKitSnapshot, 'isOpen' | 'account' | 'provider' | 'wallet'> &
  Pick<WalletKit, 'open' | 'disconnect'>;
