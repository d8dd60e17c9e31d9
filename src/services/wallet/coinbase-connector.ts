import { APP_METADATA, LOCAL_NETWORK, REOWN_PROJECT_ID } from '@/core/build-config';
import { createCoinbaseProvider } from '@/platform/wallet/coinbase-wallet';
import { createWalletProvider } from '@/platform/wallet/wallet-kit-provider';
import { createCoinbaseConnector } from './create-coinbase-connector';

export const { connectCoinbase, disconnectCoinbase, resetCoinbase } = createCoinbaseConnector({
  metadata: APP_METADATA,
  createProvider: (options) =>
    LOCAL_NETWORK
      ? createWalletProvider({
          name: 'coinbase',
          projectId: REOWN_PROJECT_ID,
          metadata: APP_METADATA,
          isLocal: true,
        })
      : createCoinbaseProvider(options),
});
