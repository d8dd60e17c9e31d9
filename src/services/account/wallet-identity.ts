import { kvGet, kvRemove, kvSet } from '@/state/persist';
import { updateAccountSettings } from './account-settings';
import { createWalletIdentity } from './create-wallet-identity';

export { isWalletCreationChain, type WalletCreationChain } from './create-wallet-identity';

export const {
  rememberWalletCreationChain,
  loadWalletCreationChain,
  clearWalletIdentity,
  recordWalletCreationChain,
  syncWalletCreationChain,
} = createWalletIdentity({
  // These functions are looked up only when they are used, because `persist` is part of an import
  // cycle.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
  kvRemove: (key) => kvRemove(key),
  updateAccountSettings,
});
