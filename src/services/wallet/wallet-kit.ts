import { markBootStep } from '@/boot/boot-clock';
import { APP_METADATA, LOCAL_NETWORK, REOWN_PROJECT_ID } from '@/core/build-config';
import { deviceInfo } from '@/platform/device-info';
import { OPENS_APPS } from '@/platform/linking';
import { createWalletProvider } from '@/platform/wallet/wallet-kit-provider';
import { createMobileAppKit } from './create-wallet-kit';
import { walletOpening } from './wallet-connector';
import { PAYABLE_EVM_CAIP2 } from './wallet-networks';
import { hasPairingLink, OTHER_WALLET, WALLET_SPECS } from './wallet-spec';

export type { WalletKit, WalletKitSnapshot } from './create-wallet-kit';

/**
 * Whether this device can have wallet apps. Computers can't, but their browsers open any web
 * address, so each wallet with a web address would seem to be installed.
 */
const MAY_HAVE_WALLETS =
  LOCAL_NETWORK || OPENS_APPS || ['Android', 'iOS'].includes(deviceInfo.osName ?? '');

export const appKit = createMobileAppKit({
  createProvider: () =>
    createWalletProvider({
      name: 'kit',
      projectId: REOWN_PROJECT_ID,
      metadata: APP_METADATA,
      isLocal: LOCAL_NETWORK,
    }),
  chains: PAYABLE_EVM_CAIP2,
  wallets: MAY_HAVE_WALLETS
    ? [...WALLET_SPECS.filter(({ id }) => hasPairingLink(id)), OTHER_WALLET]
    : [],
  opening: walletOpening,
  markBootStep,
});
