import { markBootStep } from '@/boot/boot-clock';
import { APP_METADATA, LOCAL_NETWORK, REOWN_PROJECT_ID } from '@/core/build-config';
import { createWalletProvider } from '@/platform/wallet/wallet-kit-provider';
import { createMobileAppKit } from './create-wallet-kit';
import { walletOpening } from './wallet-connector';
import { PAYABLE_EVM_CAIP2 } from './wallet-networks';
import { hasPairingLink, OTHER_WALLET, WALLET_SPECS } from './wallet-spec';

export type { WalletKit, WalletKitSnapshot } from './create-wallet-kit';

export const appKit = createMobileAppKit({
  createProvider: () =>
    createWalletProvider({
      name: 'kit',
      projectId: REOWN_PROJECT_ID,
      metadata: APP_METADATA,
      isLocal: LOCAL_NETWORK,
    }),
  chains: PAYABLE_EVM_CAIP2,
  wallets: [...WALLET_SPECS.filter(({ id }) => hasPairingLink(id)), OTHER_WALLET],
  opening: walletOpening,
  markBootStep,
});
