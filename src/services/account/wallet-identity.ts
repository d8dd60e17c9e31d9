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
  // `persist` belongs to a load cycle, so its functions may be looked up only when they are called.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
  kvRemove: (key) => kvRemove(key),
  updateAccountSettings,
});
