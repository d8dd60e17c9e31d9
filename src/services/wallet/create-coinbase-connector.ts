import type { CoinbaseProvider, CoinbaseWalletOptions } from '@/platform/wallet/coinbase-wallet';
import type { WalletMetadata } from '@/platform/wallet/wallet-kit-provider';
import { COINBASE } from './wallet-spec';

const APP_STORE_URL = 'https://apps.apple.com/app/id1278383455';
const GOOGLE_PLAY_URL = 'https://play.google.com/store/apps/details?id=org.toshi';

interface CoinbaseConnectorPorts {
  metadata: WalletMetadata;
  createProvider(options: CoinbaseWalletOptions): Promise<CoinbaseProvider>;
}

/** Coinbase Wallet isn't paired by links, but has a way of its own. */
export function createCoinbaseConnector({ metadata, createProvider }: CoinbaseConnectorPorts) {
  let provider: Promise<CoinbaseProvider> | undefined;

  /** A wallet that is gone already needs no telling. */
  const disconnectCoinbase = async (): Promise<void> => {
    await provider?.then((made) => made.disconnect()).catch(() => {});
  };

  return {
    async connectCoinbase(): Promise<{ provider: CoinbaseProvider; address: string }> {
      provider ??= createProvider({
        appName: metadata.name,
        logoUrl: metadata.icons[0] ?? '',
        returnUrl: metadata.redirect.native,
        chainIds: [1],
        wallet: {
          name: COINBASE.displayName,
          scheme: COINBASE.schemes[0] ?? '',
          appStoreUrl: APP_STORE_URL,
          googlePlayUrl: GOOGLE_PLAY_URL,
        },
      });
      const made = await provider.catch((error) => {
        provider = undefined;
        throw error;
      });
      const [address] = (await made.request({ method: 'eth_requestAccounts' })) as string[];
      if (!address) throw new Error('Coinbase Wallet 未返回账户');
      return { provider: made, address };
    },

    disconnectCoinbase,

    async resetCoinbase(): Promise<void> {
      const disconnected = disconnectCoinbase();
      provider = undefined;
      await disconnected;
    },
  };
}
