import { CodedError } from '@/lib/errors';
import type { EthereumProvider } from './wallet-kit-provider';

export interface CoinbaseWalletOptions {
  appName: string;
  logoUrl: string;
  /** By which the wallet comes back to the app. */
  returnUrl: string;
  chainIds: number[];
  /** The wallet's app, and where to get it. */
  wallet: { name: string; scheme: string; appStoreUrl: string; googlePlayUrl: string };
}

export interface CoinbaseProvider extends EthereumProvider {
  disconnect(): Promise<void>;
}

/**
 * Fails everywhere for now: the wallet's own package is the one way to it on phones, and no phone
 * build has run with that yet. In the browser there is none.
 */
export async function createCoinbaseProvider(
  _options: CoinbaseWalletOptions,
): Promise<CoinbaseProvider> {
  throw new CodedError('ERR_COINBASE_UNAVAILABLE', '暂不可用');
}
