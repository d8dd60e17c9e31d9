import type { Did } from '@/lib/did';
import type { AccountEntry } from './account-list';

type WalletCreationChain = NonNullable<AccountEntry['creationChain']>;

/** Stand-in: the chain comes to the other devices with the account settings. */
export const syncWalletCreationChain = async (
  _did: Did,
  _known: WalletCreationChain | undefined,
  _onChain: (chain: WalletCreationChain) => void,
  _isActive: () => boolean,
): Promise<void> => {};
