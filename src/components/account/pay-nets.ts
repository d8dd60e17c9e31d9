import type { ComponentType } from 'react';
import { IconChainBnb, IconChainEthereum, IconChainPolygon } from '@/components/icons';
import type { WalletCreationChain } from '@/services/wallet/wallet-networks';

interface PayNet {
  icon: ComponentType<{ size?: number }>;
  /** Of the disc behind the icon. */
  color: string;
}

/** How the networks look on which the registration fee can be paid. */
export const PAY_NETS: Record<WalletCreationChain, PayNet> = {
  ETH: { icon: IconChainEthereum, color: '#627eea' },
  BSC: { icon: IconChainBnb, color: '#F3BA2F' },
  Polygon: { icon: IconChainPolygon, color: '#8247E5' },
};
