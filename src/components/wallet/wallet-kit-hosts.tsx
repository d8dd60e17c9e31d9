import type { ReactNode } from 'react';
import { WalletKitContext } from '@/platform/wallet/wallet-kit-hooks';
import { appKit, type WalletKit } from '@/services/wallet/wallet-kit';
import { SignatureNotice } from './signature-notice';
import { WalletSheet } from './wallet-sheet';

/**
 * The components that need the wallet kit. They are created only when the user may soon need a
 * wallet: see `wallet-kit-boundary`.
 */
export function createAppKitHosts(kit: WalletKit) {
  return {
    /**
     * The list of wallets, and the notice that the wallet waits for the user's signature. Rendered
     * above all screens, or in a page that lies above the others.
     */
    AppKitModalHost: () => (
      <>
        <WalletSheet kit={kit} />
        <SignatureNotice />
      </>
    ),

    /** Must enclose each screen that uses the wallet kit's hooks. */
    AppKitScreenProvider: ({ children }: { children: ReactNode }) => (
      <WalletKitContext value={kit}>{children}</WalletKitContext>
    ),
  };
}

export const { AppKitModalHost, AppKitScreenProvider } = createAppKitHosts(appKit);
