import { kvGet, kvRemove, kvSet } from '@/state/persist';
import { updateAccountSettings } from './account-settings';
import { createWalletIdentity } from './create-wallet-identity';

export const {
  rememberWalletCreationChain,
  loadWalletCreationChain,
  clearWalletIdentity,
  recordWalletCreationChain,
  syncWalletCreationChain,
} = createWalletIdentity({ kvGet, kvSet, kvRemove, updateAccountSettings });
