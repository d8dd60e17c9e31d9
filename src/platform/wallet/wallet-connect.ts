import UniversalProvider from '@walletconnect/universal-provider';
import { keyValue } from '@/platform/storage/key-value';
import type { WalletProvider, WalletProviderOptions } from './wallet-kit-provider';
import { createWalletKitStorage } from './wallet-kit-storage';
import { walletError } from './wallet-refusal';

/**
 * Connects to wallets on this phone and on others. The package is large, so import this file only
 * when it is needed.
 */
export async function openWalletConnect(options: WalletProviderOptions): Promise<WalletProvider> {
  const { name, projectId, metadata } = options;
  const provider = await UniversalProvider.init({
    projectId,
    metadata,
    customStoragePrefix: name,
    storage: {
      ...createWalletKitStorage(keyValue),
      // Hides the stored keys from the wallet package. When its last session ends, it would delete
      // not only its own entries but also those of other wallet connections, which then couldn't
      // sign any more.
      getKeys: async () => [],
    },
    telemetryEnabled: false,
    disableProviderPing: true,
  });
  const explain = (thrown: unknown): never => {
    throw walletError(thrown);
  };

  return {
    get session() {
      const { namespaces, peer } = provider.session ?? {};
      const approved = namespaces?.eip155;
      if (!approved || !peer) return null;
      const { accounts, chains } = approved;
      return { accounts, chains, peerName: peer.metadata.name, redirect: peer.metadata.redirect };
    },

    onPairingUri(listener) {
      provider.on('display_uri', listener);
      return () => provider.off('display_uri', listener);
    },

    onSessionEnd(listener) {
      provider.on('session_delete', listener);
      return () => provider.off('session_delete', listener);
    },

    async connect({ required, optional }) {
      await provider
        .connect({ namespaces: { eip155: required }, optionalNamespaces: { eip155: optional } })
        .catch(explain);
    },

    setDefaultChain: (chain) => provider.setDefaultChain(chain),

    async disconnect() {
      if (provider.session) await provider.disconnect();
    },

    request: (call, chain) => provider.request(call, chain).catch(explain),
  };
}
