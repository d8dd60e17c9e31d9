import { THRESHOLD_META } from '@/core/build-config';
import type { Did } from '@/lib/did';
import { decodeJwtClaims } from '@/lib/jwt-payload';
import { type KeyPair, type ShamirShare, thresholdIndexWallet } from '@/services/crypto';
import { bytesToB64, decToBytesBE, walletHexToBytes } from '@/services/store/bytes';
import {
  accountSeedOidc,
  accountSeedWallet,
  didFromAccountSeed,
  type OidcKind,
  thresholdIndexOidc,
} from './account-seed';
import {
  buildOidcGate,
  buildWeb3Gate,
  type GatePurpose,
  type OidcGate,
  type OidcGateInput,
  postSharesOidc,
  postSharesWeb3,
  recoverSharesOidc,
  recoverSharesWeb3,
  type SignChallenge,
  type ThresholdNode,
  type Web3Gate,
} from './backup/threshold-client';
import { type BackupGating, toStoreOidcGating, toStoreWalletGating } from './store-gating';
import type { ZkMaterial } from './zk-material';

const RANDOMNESS_LENGTH = 16;

/**
 * A sign-in or wallet that belongs to an identity. The identity's backup is found and decrypted
 * with it.
 */
export interface Credential {
  /** The name of the identity's backup: 32 bytes in base64. */
  readonly index: string;
  /** The same credential leads to a different identity with each salt. */
  didFor(salt: string): Did;
  /**
   * Makes the proof for the servers that the user has this sign-in or wallet. With a wallet, the
   * user has to sign each time.
   */
  openGate(purpose: GatePurpose): Promise<OpenGate>;
}

/**
 * `gate` proves to the threshold nodes that the user has signed in with Google, Apple or a wallet.
 * `gating` proves the same to the store. `eph` decrypts the nodes' answers.
 */
export type OpenGate = { eph: KeyPair; gating: BackupGating } & (
  | { kind: 'oidc'; gate: OidcGate }
  | { kind: 'wallet'; gate: Web3Gate }
);

/**
 * Puts together what the threshold nodes need to check a sign-in with Google or Apple. `eph`,
 * `maxEpoch` and `randomness` must be those from which the nonce in the token was made. `iss` is
 * only used if the token names no issuer.
 */
export const oidcGateInput = (
  { eph, maxEpoch, randomness }: Pick<ZkMaterial, 'eph' | 'maxEpoch' | 'randomness'>,
  idToken: string,
  kind: OidcKind,
  iss: string,
): OidcGateInput => {
  const claims = decodeJwtClaims(idToken);
  return {
    idToken,
    kind,
    sub: claims.sub ?? '',
    aud: claims.aud ?? '',
    iss: claims.iss ?? iss,
    eph,
    maxEpoch,
    randomness: decToBytesBE(randomness, RANDOMNESS_LENGTH),
  };
};

export const walletDid = (address: string, salt: string): Did =>
  didFromAccountSeed(accountSeedWallet(address, BigInt(salt)));

export function oidcCredential(input: OidcGateInput): Credential {
  const { kind, sub, aud, iss, eph } = input;
  return {
    index: bytesToB64(thresholdIndexOidc(kind, sub, aud, iss)),
    didFor: (salt) => didFromAccountSeed(accountSeedOidc(kind, sub, aud, iss, BigInt(salt))),
    async openGate() {
      const gate = buildOidcGate(input);
      return { kind: 'oidc', gate, eph, gating: toStoreOidcGating(gate) };
    },
  };
}

export interface Wallet {
  /** The address of the wallet: "0x" and 40 hexadecimal digits. */
  address: string;
  web3SignChallenge: SignChallenge;
}

export function walletCredential({
  address: text,
  web3SignChallenge: signChallenge,
}: Wallet): Credential {
  const address = walletHexToBytes(text);
  return {
    index: bytesToB64(thresholdIndexWallet(address)),
    didFor: (salt) => walletDid(text, salt),
    async openGate(purpose) {
      const { gate, eph } = await buildWeb3Gate({ address, signChallenge }, purpose);
      return { kind: 'wallet', gate, eph, gating: toStoreWalletGating(gate) };
    },
  };
}

/** Sends each node its share of a key. `open` has to be for writing. */
export function storeShares(
  open: OpenGate,
  nodes: readonly ThresholdNode[],
  shares: readonly ShamirShare[],
): Promise<void> {
  const posting = { nodes, shares, meta: THRESHOLD_META };
  return open.kind === 'oidc'
    ? postSharesOidc({ ...posting, gate: open.gate })
    : postSharesWeb3({ ...posting, gate: open.gate });
}

/**
 * Restores the key whose shares the nodes store. This key decrypts the backup, together with the
 * two-step password if there is one. `fits` checks whether a restored key is the right one.
 */
export function recoverWrapKey(
  nodes: readonly ThresholdNode[],
  open: OpenGate,
  fits: (wrapKey: Uint8Array) => boolean,
): Promise<Uint8Array> {
  const request = { nodes, k: THRESHOLD_META.k, eph: open.eph, fits };
  return open.kind === 'oidc'
    ? recoverSharesOidc({ ...request, gate: open.gate })
    : recoverSharesWeb3({ ...request, gate: open.gate });
}
