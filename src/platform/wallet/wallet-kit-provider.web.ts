import { showAlert } from '@/platform/alert.web';
import type * as Phones from './wallet-kit-provider';

export const createWalletProvider: typeof Phones.createWalletProvider = async (options) => {
  if (options.isLocal) {
    const { createTestWallet } = await import('./test-wallet');
    return createTestWallet(showAlert);
  }
  const { openWalletConnect } = await import('./wallet-connect');
  return openWalletConnect(options);
};
