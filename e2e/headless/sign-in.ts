import type { AccountEntry } from '@/services/account/account-list';
import { recordWalletCreationChain } from '@/services/account/wallet-identity';
import * as identity from '@/services/identity';
import type { OidcKind } from '@/services/identity/account-seed';
import type { RecoveryOutcome } from '@/services/identity/backup/recovery';
import type { ReauthCredential } from '@/services/identity/identity-security';
import * as payments from '@/services/payment/registration-payment';
import { walletHexToBytes } from '@/services/store/bytes';
import { connect, personalSignBytes } from '@/services/wallet/wallet-connector';
import { resolveNetwork, scanChainId } from '@/services/wallet/wallet-networks';
import { METAMASK } from '@/services/wallet/wallet-spec';
import { signInWith } from '../../localnet/app-sign-in.ts';

export type Method = OidcKind | 'wallet';

/**
 * The result of a sign-in with an account or a wallet, with which an identity can be registered or
 * recovered.
 */
interface SignedIn {
  /** The entry for this identity in the phone's list of accounts. */
  account: Omit<AccountEntry, 'did'>;
  reauth: ReauthCredential;
  recover(password?: string): Promise<RecoveryOutcome>;
  register(): Promise<Pick<AccountEntry, 'did' | 'creationChain'>>;
}

/** Signs in with the account of this email address, or with the wallet that all phones share. */
export const signIn = (method: Method, address = ''): Promise<SignedIn> =>
  method === 'wallet' ? withWallet() : withAccount(method, address);

async function withAccount(kind: OidcKind, owner: string): Promise<SignedIn> {
  const credential = await signInWith(kind, owner);
  const [material, jwt, oidcKind, iss] = credential;
  return {
    account: { method: kind, owner },
    reauth: { kind: 'oidc', material, jwt, oidcKind, iss },
    recover: (password) => identity.recoverOidcSession(...credential, password),
    register: () => identity.registerWithZkProof(...credential),
  };
}

async function withWallet(): Promise<SignedIn> {
  const { provider, address, evmChains } = await connect(METAMASK);
  const wallet = {
    address,
    web3SignChallenge: async (text: Uint8Array) =>
      walletHexToBytes(await personalSignBytes(METAMASK, provider, address, text)),
  };
  return {
    account: { method: 'wallet', owner: address, walletId: METAMASK.id },
    reauth: { kind: 'wallet', ...wallet },
    recover: (password = '') => identity.recoverWalletSession({ ...wallet, password }),
    async register() {
      const { payNet } = resolveNetwork(evmChains);
      if (!payNet) throw new Error('the wallet knows no chain on which the fee can be paid');
      const payment = await payFee(scanChainId(payNet), address);
      const salt = identity.generateSalt();
      const { did } = await identity.registerWalletWithProof({ ...wallet, ...payment, salt });
      await recordWalletCreationChain(did, payNet);
      return { did, creationChain: payNet };
    },
  };
}

async function payFee(chain: string, payer: string) {
  const { options } = await payments.getPayOptions();
  const option = options.find((each) => each.chain === chain);
  const minimumTotalRaw = payments.registrationMinimumRaw(chain, option?.token);
  if (!option || !minimumTotalRaw) throw new Error(`no fee is taken on ${chain}`);
  const { address: to, token } = option;
  const request = { chain, payer, to, token, minimumTotalRaw };
  const { tx_hash: txHash } = await payments.waitForIncomingPayment(request);
  return { chain, payer, txHash };
}
