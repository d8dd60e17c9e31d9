import { vi } from 'vitest';
import type { AppState } from '@/platform/app-state';
import type { WalletProvider, WalletSession } from '@/platform/wallet/wallet-kit-provider';
import { createWalletOpening } from './wallet-opening';

const ADDRESS = '0xAbC0000000000000000000000000000000000001';

export const sessionWith = (peerName: string, chains = ['eip155:1']): WalletSession => ({
  accounts: chains.map((chain) => `${chain}:${ADDRESS}`),
  chains,
  peerName,
});

/** A fake connection to a wallet. `approve` is called when the app wants to connect. */
export function fakeProvider(
  session: WalletSession | null,
  approve: () => Promise<WalletSession> = async () => sessionWith('MetaMask Wallet'),
) {
  const uriListeners = new Set<(uri: string) => void>();
  const endListeners = new Set<() => void>();
  const state = { session };
  const provider = {
    get session() {
      return state.session;
    },
    onPairingUri(listener) {
      uriListeners.add(listener);
      return () => uriListeners.delete(listener);
    },
    onSessionEnd(listener) {
      endListeners.add(listener);
      return () => endListeners.delete(listener);
    },
    connect: vi.fn(async () => {
      for (const listener of uriListeners) listener('wc:1@2?a=b&c');
      state.session = await approve();
    }),
    setDefaultChain: vi.fn(),
    disconnect: vi.fn(async () => {
      state.session = null;
    }),
    request: vi.fn(async () => '0xsigned'),
  } satisfies WalletProvider;
  const end = () => {
    state.session = null;
    for (const listener of endListeners) listener();
  };
  return Object.assign(provider, { end, uriListeners });
}

/** A fake phone on which only the given links can be opened. */
export function fakePhone(installed: readonly string[]) {
  const listeners = new Set<(state: AppState) => void>();
  const appState = {
    current: 'active' as AppState,
    subscribe(listener: (state: AppState) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
  const openUrl = vi.fn(async (url: string) => {
    if (!installed.some((scheme) => url.startsWith(scheme))) throw new Error('nothing opens it');
  });
  const opening = createWalletOpening({
    canOpenUrl: async (url) => installed.includes(url),
    openUrl,
    appState,
    translate: (text, params = {}) => text.replace(/\{(\w+)\}/g, (_, name) => `${params[name]}`),
  });
  const enter = (state: AppState) => {
    appState.current = state;
    for (const listener of listeners) listener(state);
  };
  return { opening, openUrl, enter };
}
