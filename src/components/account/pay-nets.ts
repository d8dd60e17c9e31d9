import type { ComponentType } from 'react';
import { IconChainBnb, IconChainEthereum, IconChainPolygon } from '@/components/icons';
import type { WalletCreationChain } from '@/services/wallet/wallet-networks';

interface PayNet {
  icon: ComponentType<{ size?: number }>;
  /** The colour of the disc behind the icon. */
  color: string;
}

/** Icon and colour of each network on which the registration fee can be paid. */
export const PAY_NETS: Record<WalletCreationChain, PayNet> = {
  ETH: { icon: IconChainEthereum, color: '#627eea' },
  BSC: { icon: IconChainBnb, color: '#F3BA2F' },
  Polygon: { icon: IconChainPolygon, color: '#8247E5' },
};
