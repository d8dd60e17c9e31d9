import type { ReactNode } from 'react';
import { WalletKitContext } from '@/platform/wallet/wallet-kit-hooks';
import { appKit, type WalletKit } from '@/services/wallet/wallet-kit';
import { SignatureNotice } from './signature-notice';
import { WalletSheet } from './wallet-sheet';

/** Loaded only when a wallet is needed: see `wallet-kit-boundary`. */
export function createAppKitHosts(kit: WalletKit) {
  return {
    /** Draws the list of wallets, and what is to be done in one. Once, above all screens. */
    AppKitModalHost: () => (
      <>
        <WalletSheet kit={kit} />
        <SignatureNotice />
      </>
    ),

    /** Around each screen that uses the hooks. */
    AppKitScreenProvider: ({ children }: { children: ReactNode }) => (
      <WalletKitContext value={kit}>{children}</WalletKitContext>
    ),
  };
}

export const { AppKitModalHost, AppKitScreenProvider } = createAppKitHosts(appKit);
