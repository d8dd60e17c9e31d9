import * as NetInfo from '@react-native-community/netinfo';
import { applicationId } from 'expo-application';
import { Linking, Platform } from 'react-native';
import { showAlert } from '@/platform/alert';

export interface WalletMetadata {
  name: string;
  description: string;
  url: string;
  icons: string[];
  /** How wallets come back to this app. */
  redirect: WalletRedirect & { native: string };
}

interface WalletRedirect {
  native?: string;
  universal?: string;
}

/** Chains are written "eip155:1". */
export interface WalletNamespace {
  chains: string[];
  methods: string[];
  events: string[];
}

export interface WalletSession {
  /** "eip155:", the chain's number, ":" and the address. */
  accounts: string[];
  /** Missing from some wallets. */
  chains?: string[];
  peerName: string;
  /** How to open the wallet. */
  redirect?: WalletRedirect;
}

/** Also what other wallet connections offer. A refusal by the user has the code 4001. */
export interface EthereumProvider {
  request(call: { method: string; params?: unknown[] }, chain?: string): Promise<unknown>;
}

export interface WalletProvider extends EthereumProvider {
  readonly session: WalletSession | null;
  /** The address to hand to a wallet comes during `connect`. */
  onPairingUri(listener: (uri: string) => void): () => void;
  /** The wallet ended the session. */
  onSessionEnd(listener: () => void): () => void;
  connect(namespaces: { required: WalletNamespace; optional: WalletNamespace }): Promise<void>;
  setDefaultChain(chain: string): void;
  disconnect(): Promise<void>;
}

export interface WalletProviderOptions {
  /** Providers of different names share nothing. */
  name: string;
  projectId: string;
  metadata: WalletMetadata;
  /** On the local network a test wallet in the app takes the place of every other. */
  isLocal: boolean;
}

export async function createWalletProvider(
  options: WalletProviderOptions,
): Promise<WalletProvider> {
  if (options.isLocal) {
    const { createTestWallet } = await import('./test-wallet');
    return createTestWallet(showAlert);
  }
  // Where the package looks for what phones have in place of a browser's objects.
  Object.assign(globalThis, { Linking, Platform, NetInfo, Application: { applicationId } });
  const { openWalletConnect } = await import('./wallet-connect');
  return openWalletConnect(options);
}
