import type { ComponentType } from 'react';
import { IconMetamask24, IconOkx24, IconTrust24, IconWalletconnect24 } from '@/components/icons';

export interface Wallet {
  id: string;
  name: string;
  icon: ComponentType<{ size?: number }>;
  /** Whether a wallet on another phone can connect by scanning a code. */
  qr?: true;
}

/**
 * The wallets, in the order in which the screens list them. The last entry stands for every wallet
 * that can scan a connection code.
 */
export const WALLETS: readonly Wallet[] = [
  { id: 'metamask', name: 'MetaMask', icon: IconMetamask24 },
  { id: 'okx', name: 'OKX Wallet', icon: IconOkx24 },
  { id: 'trust', name: 'Trust Wallet', icon: IconTrust24 },
  { id: 'walletconnect', name: 'WalletConnect', icon: IconWalletconnect24, qr: true },
];
