import * as NetInfo from '@react-native-community/netinfo';
import { applicationId } from 'expo-application';
import { Linking, Platform } from 'react-native';
import { showAlert } from '@/platform/alert';

export interface WalletMetadata {
  name: string;
  description: string;
  url: string;
  icons: string[];
  /** The addresses by which a wallet app returns to this app. */
  redirect: WalletRedirect & { native: string };
}

interface WalletRedirect {
  native?: string;
  universal?: string;
}

/** `chains` are blockchains, in the form "eip155:1". */
export interface WalletNamespace {
  chains: string[];
  methods: string[];
  events: string[];
}

export interface WalletSession {
  /** Accounts have the form "eip155:1:0x…", with the chain's number and the address. */
  accounts: string[];
  /** Missing if the wallet has only sent its accounts. */
  chains?: string[];
  peerName: string;
  /** The wallet app's own links. This app opens the wallet with them. */
  redirect?: WalletRedirect;
}

/**
 * The interface that all wallet connections share. If the user refuses a request, the error has the
 * code 4001.
 */
export interface EthereumProvider {
  request(call: { method: string; params?: unknown[] }, chain?: string): Promise<unknown>;
}

export interface WalletProvider extends EthereumProvider {
  readonly session: WalletSession | null;
  /** During `connect` the listener gets the address that has to be passed to the wallet. */
  onPairingUri(listener: (uri: string) => void): () => void;
  /** The listener is called when the wallet ends the session. */
  onSessionEnd(listener: () => void): () => void;
  connect(namespaces: { required: WalletNamespace; optional: WalletNamespace }): Promise<void>;
  setDefaultChain(chain: string): void;
  disconnect(): Promise<void>;
}

export interface WalletProviderOptions {
  /**
   * Wallet connections are stored under this name. Providers with different names don't share them.
   */
  name: string;
  projectId: string;
  metadata: WalletMetadata;
  /** With the servers of `localnet`, a test wallet inside the app replaces all others. */
  isLocal: boolean;
}

export async function createWalletProvider(
  options: WalletProviderOptions,
): Promise<WalletProvider> {
  if (options.isLocal) {
    const { createTestWallet } = await import('./test-wallet');
    return createTestWallet(showAlert);
  }
  // On phones, the library that connects to wallets expects these globals in place of a browser's
  // objects.
  Object.assign(globalThis, { Linking, Platform, NetInfo, Application: { applicationId } });
  const { openWalletConnect } = await import('./wallet-connect');
  return openWalletConnect(options);
}
