import { useSyncExternalStore } from 'react';
import { Toast } from '@/components/ui/toast';
import { signaturesAsked } from '@/services/wallet/wallet-signatures';

/** As long as a wallet is waited for: on another phone it doesn't come forward by itself. */
export function SignatureNotice() {
  const count = useSyncExternalStore(signaturesAsked.subscribe, signaturesAsked.get);
  return count > 0 && <Toast message="请在钱包中签名" kind="err" persist />;
}
