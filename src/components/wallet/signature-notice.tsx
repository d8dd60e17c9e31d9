import { useSyncExternalStore } from 'react';
import { Toast } from '@/components/ui/toast';
import { signaturesAsked } from '@/services/wallet/wallet-signatures';

/** Shown while the app waits for a signature: a wallet on another phone doesn't open by itself. */
export function SignatureNotice() {
  const count = useSyncExternalStore(signaturesAsked.subscribe, signaturesAsked.get);
  return count > 0 && <Toast message="请在钱包中签名" kind="err" persist />;
}
