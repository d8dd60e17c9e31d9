import { NETWORK_ENV } from '@/core/build-config';
import { t } from '@/i18n/i18n';
import { createWalletNetworks } from './create-wallet-networks';

export type { SessionNetwork, WalletCreationChain } from './create-wallet-networks';

export const {
  SUPPORTED_EVM_CHAINS,
  CHAIN_PREFERENCE,
  PAYABLE_EVM_CAIP2,
  scanChainId,
  detectNetwork,
  resolveNetwork,
  listSessionNetworks,
} = createWalletNetworks({ networkEnv: NETWORK_ENV, translate: t });
