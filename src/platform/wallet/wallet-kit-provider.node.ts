import { createTestWallet } from './test-wallet';
import type * as Phones from './wallet-kit-provider';

/** In Node no user can press a button, so the test wallet agrees to everything. */
export const createWalletProvider: typeof Phones.createWalletProvider = async ({ isLocal }) => {
  if (!isLocal) throw new Error('Programs without a screen reach no wallets.');
  return createTestWallet((_title, _message, buttons) => buttons?.at(-1)?.onPress?.());
};
