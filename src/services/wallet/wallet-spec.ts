import { CodedError } from '@/lib/errors';
import { isWalletId, type WalletId } from '@/state/persist-common';

export { isWalletId, type WalletId };

/** A link that opens the screen on which a wallet approves connections. */
export interface WalletLink {
  /** If the phone can open this scheme, it can also open the link that `build` returns. */
  scheme: string;
  build(pairingUri: string): string;
}

/** A wallet app that may be installed on this phone. */
export interface WalletApp {
  id: string;
  displayName: string;
  /** Links that open the wallet, the preferred ones first. */
  schemes: readonly string[];
  /**
   * Links that ask the wallet to connect. If it has none, the user connects it by choosing
   * `OTHER_WALLET` or by scanning a code.
   */
  wcLinks?: readonly WalletLink[];
}

/** A wallet that the app knows by name. */
export interface WalletSpec extends WalletApp {
  id: WalletId;
  androidPackages: readonly string[];
}

const TRUST_WEB_LINK = 'https://link.trustwallet.com';

const pairingLink = (scheme: string, path = ''): WalletLink => ({
  scheme,
  build: (pairingUri) => `${scheme}${path}wc?uri=${encodeURIComponent(pairingUri)}`,
});

export const METAMASK: WalletSpec = {
  id: 'metamask',
  displayName: 'MetaMask',
  schemes: ['metamask://'],
  androidPackages: ['io.metamask'],
  wcLinks: [pairingLink('metamask://')],
};

export const OKX: WalletSpec = {
  id: 'okx',
  displayName: 'OKX Wallet',
  schemes: ['okxwallet://', 'okex://'],
  androidPackages: ['com.okx.wallet', 'com.okinc.okex.gp'],
  wcLinks: [pairingLink('okxwallet://', 'main/'), pairingLink('okex://', 'main/')],
};

export const TRUST: WalletSpec = {
  id: 'trust',
  displayName: 'Trust Wallet',
  schemes: ['trust://', TRUST_WEB_LINK],
  androidPackages: ['com.wallet.crypto.trustapp'],
  wcLinks: [pairingLink('trust://'), pairingLink(TRUST_WEB_LINK, '/')],
};

export const COINBASE: WalletSpec = {
  id: 'coinbase',
  displayName: 'Coinbase Wallet',
  schemes: ['cbwallet://'],
  androidPackages: ['org.toshi'],
};

/**
 * Stands for every other wallet. Any wallet may open links that begin with "wc:". If several can,
 * Android asks the user which one to use.
 */
export const OTHER_WALLET: WalletApp = {
  id: 'other',
  displayName: '其他钱包',
  schemes: ['wc:'],
  wcLinks: [{ scheme: 'wc:', build: (pairingUri) => pairingUri }],
};

export const WALLET_SPECS: readonly WalletSpec[] = [METAMASK, OKX, TRUST, COINBASE];

export function specFor(walletId: string): WalletSpec {
  const spec = WALLET_SPECS.find(({ id }) => id === walletId);
  if (!spec) throw new CodedError('ERR_UNKNOWN_WALLET', `unknown walletId: ${walletId}`);
  return spec;
}

export const hasPairingLink = (walletId: string | undefined): walletId is WalletId =>
  isWalletId(walletId) && specFor(walletId).wcLinks !== undefined;

export const walletIdOrDefault = (value: unknown): WalletId =>
  isWalletId(value) ? value : 'metamask';
