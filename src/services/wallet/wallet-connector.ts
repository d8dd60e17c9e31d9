import { APP_METADATA, LOCAL_NETWORK, REOWN_PROJECT_ID } from '@/core/build-config';
import { t } from '@/i18n/i18n';
import { appState } from '@/platform/app-state';
import * as linking from '@/platform/linking';
import { createWalletProvider } from '@/platform/wallet/wallet-kit-provider';
import { createWalletConnector } from './create-wallet-connector';
import { PAYABLE_EVM_CAIP2 } from './wallet-networks';
import { createWalletOpening } from './wallet-opening';
import { hasPairingLink, type WalletId } from './wallet-spec';

export { sessionEvmChains } from './create-wallet-connector';

/**
 * Finds and opens wallet apps. With the test servers in `localnet`, it opens none, because this app
 * then contains a test wallet.
 */
const links: Pick<typeof linking, 'canOpenUrl' | 'openUrl'> = {
  canOpenUrl: async (url) => LOCAL_NETWORK || linking.canOpenUrl(url),
  openUrl: async (url) => {
    if (!LOCAL_NETWORK) await linking.openUrl(url);
  },
};

/**
 * Whether the user connects the wallet by opening its app on this device. Otherwise they get the
 * list of wallets, which also has a QR code for other devices.
 */
export const isConnectedByLink = (walletId: string | undefined): walletId is WalletId =>
  hasPairingLink(walletId) && (LOCAL_NETWORK || linking.OPENS_APPS);

export const walletOpening = createWalletOpening({ ...links, appState, translate: t });

export const {
  isInstalled,
  peekWalletSession,
  connect,
  foreground,
  foregroundByScheme,
  signTypedData,
  personalSign,
  personalSignBytes,
  disconnect,
  reset,
} = createWalletConnector({
  createProvider: () =>
    createWalletProvider({
      name: 'connector',
      projectId: REOWN_PROJECT_ID,
      metadata: APP_METADATA,
      isLocal: LOCAL_NETWORK,
    }),
  opening: walletOpening,
  openUrl: links.openUrl,
  translate: t,
  payableChains: PAYABLE_EVM_CAIP2,
});
