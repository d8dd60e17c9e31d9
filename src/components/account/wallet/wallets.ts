import type { ComponentType } from 'react';
import { IconMetamask24, IconOkx24, IconTrust24, IconWalletconnect24 } from '@/components/icons';

export interface Wallet {
  id: string;
  name: string;
  icon: ComponentType<{ size?: number }>;
  /** Connects by a code too. */
  qr?: true;
}

/** As the screens offer them. The last stands for every wallet that understands its codes. */
export const WALLETS: readonly Wallet[] = [
  { id: 'metamask', name: 'MetaMask', icon: IconMetamask24 },
  { id: 'okx', name: 'OKX Wallet', icon: IconOkx24 },
  { id: 'trust', name: 'Trust Wallet', icon: IconTrust24 },
  { id: 'walletconnect', name: 'WalletConnect', icon: IconWalletconnect24, qr: true },
];
