import { CodedError } from '@/lib/errors';
import { isWalletId, type WalletId } from '@/state/persist-common';

export { isWalletId, type WalletId };

/** Opens a wallet's pairing screen. */
export interface WalletLink {
  /** Where this can be opened, the link can too. */
  scheme: string;
  build(pairingUri: string): string;
}

export interface WalletSpec {
  id: WalletId;
  displayName: string;
  /** "wc": paired by links. "coinbase": through its own package. */
  kind: 'wc' | 'coinbase';
  /** Each opens the app. The best comes first. */
  schemes: readonly string[];
  androidPackages: readonly string[];
  wcLinks?: readonly WalletLink[];
}

const TRUST_WEB_LINK = 'https://link.trustwallet.com';

const pairingLink = (scheme: string, path = ''): WalletLink => ({
  scheme,
  build: (pairingUri) => `${scheme}${path}wc?uri=${encodeURIComponent(pairingUri)}`,
});

export const METAMASK: WalletSpec = {
  id: 'metamask',
  displayName: 'MetaMask',
  kind: 'wc',
  schemes: ['metamask://'],
  androidPackages: ['io.metamask'],
  wcLinks: [pairingLink('metamask://')],
};

export const OKX: WalletSpec = {
  id: 'okx',
  displayName: 'OKX Wallet',
  kind: 'wc',
  schemes: ['okxwallet://', 'okex://'],
  androidPackages: ['com.okx.wallet', 'com.okinc.okex.gp'],
  wcLinks: [pairingLink('okxwallet://', 'main/'), pairingLink('okex://', 'main/')],
};

export const TRUST: WalletSpec = {
  id: 'trust',
  displayName: 'Trust Wallet',
  kind: 'wc',
  schemes: ['trust://', TRUST_WEB_LINK],
  androidPackages: ['com.wallet.crypto.trustapp'],
  wcLinks: [pairingLink('trust://'), pairingLink(TRUST_WEB_LINK, '/')],
};

export const COINBASE: WalletSpec = {
  id: 'coinbase',
  displayName: 'Coinbase Wallet',
  kind: 'coinbase',
  schemes: ['cbwallet://'],
  androidPackages: ['org.toshi'],
};

export const WALLET_SPECS: readonly WalletSpec[] = [METAMASK, OKX, TRUST, COINBASE];

export function specFor(walletId: string): WalletSpec {
  const spec = WALLET_SPECS.find(({ id }) => id === walletId);
  if (!spec) throw new CodedError('ERR_UNKNOWN_WALLET', `unknown walletId: ${walletId}`);
  return spec;
}

export const walletIdOrDefault = (value: unknown): WalletId =>
  isWalletId(value) ? value : 'metamask';
