import { createDeferred } from '@/lib/deferred';
import { CodedError, logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import {
  generateEphemeralKey,
  type KeyPair,
  openThresholdShare,
  type ShamirShare,
  shamirCombine,
  thresholdEphSig,
  thresholdIndexWallet,
  thresholdWalletChallenge,
} from '@/services/crypto';
import { randomBytes } from '@/services/crypto/primitives';
import { httpPostJson } from '@/services/http/json-client';
import { type OidcKind, thresholdIndexOidc } from '@/services/identity/account-seed';
import { b64ToBytes, bytesToB64, concatU8, toHex, utf8 } from '@/services/store/bytes';

const WALLET_GATE_EPOCH = 100;
const RANDOMNESS_LENGTH = 16;
const DEFAULT_VERSION = 'v2';
/**
 * How long a node may take before the next one is asked, too. Its answer still counts. Otherwise a
 * single node that answers very slowly would hold up each sign-in.
 */
const PATIENCE_MS = 1500;
/**
 * The timeout for the remaining nodes when there are enough shares but they don't restore the right
 * key. Usually the password is missing or wrong then, and the user is waiting.
 */
const DOUBT_MS = 3000;

/**
 * The texts that a wallet shows before signing. They must not change, because the nodes that check
 * the signature expect exactly these.
 */
const PURPOSES = {
  read: 'Use this signature to verify whether a DID identity has already been created for your wallet address.',
  write:
    'Use this signature to verify that you can use this DID identity for encrypted communication.',
};
export type GatePurpose = keyof typeof PURPOSES;

/** A server that stores one share of the key that decrypts a backup. */
export interface ThresholdNode {
  baseUrl: string;
  /** The number of the share that the node stores, starting at 1. */
  shareIndex: number;
}

export interface ThresholdMeta {
  /** How many shares are needed to restore the key. */
  k: number;
  n: number;
  version?: string;
}

export type SignChallenge = (challenge: Uint8Array) => Promise<Uint8Array>;

export interface WalletSigner {
  /** The address of the crypto wallet with which the user signs in, in 20 bytes. */
  address: Uint8Array;
  signChallenge: SignChallenge;
}

export interface OidcGateInput {
  idToken: string;
  kind: OidcKind;
  sub: string;
  aud: string;
  iss: string;
  eph: KeyPair;
  maxEpoch: number;
  /** The random number from which the nonce in `idToken` was made, in 16 bytes. */
  randomness: Uint8Array;
}

/**
 * Asks the user to sign a challenge with the wallet, which proves to the nodes that it is theirs.
 * The nodes encrypt their answers for the returned key.
 */
export async function buildWeb3Gate(
  { address, signChallenge }: WalletSigner,
  purpose: GatePurpose,
) {
  const eph = generateEphemeralKey();
  const randomness = randomBytes(RANDOMNESS_LENGTH);
  const digest = thresholdWalletChallenge(eph, WALLET_GATE_EPOCH, randomness);
  const challenge = utf8(`${PURPOSES[purpose]}\n\nRequest: 0x${toHex(digest)}`);
  const signature = normalizeRecoveryV(await signChallenge(challenge));
  return {
    eph,
    gate: {
      address: bytesToB64(address),
      challenge: bytesToB64(challenge),
      sig_wallet: bytesToB64(signature),
      eph_pk: bytesToB64(eph.publicKey),
      max_epoch: WALLET_GATE_EPOCH,
      randomness: bytesToB64(randomness),
      sig_eph: bytesToB64(thresholdEphSig(eph, thresholdIndexWallet(address))),
    },
  };
}

/**
 * Proves to the threshold nodes that the user controls the crypto wallet with which they sign in.
 * All texts are base64.
 */
export type Web3Gate = Awaited<ReturnType<typeof buildWeb3Gate>>['gate'];

/**
 * Changes the last byte of a signature. Some wallets use 27 or 28 there, but the nodes accept only
 * 0 and 1.
 */
function normalizeRecoveryV(signature: Uint8Array): Uint8Array {
  const last = signature[64] ?? 0;
  return signature.length === 65 && last >= 27
    ? concatU8(signature.subarray(0, 64), Uint8Array.of(last - 27))
    : signature;
}

export function buildOidcGate({ idToken, kind, sub, aud, iss, eph, ...rest }: OidcGateInput) {
  return {
    id_token: idToken,
    eph_pk: bytesToB64(eph.publicKey),
    max_epoch: rest.maxEpoch,
    randomness: bytesToB64(rest.randomness),
    sig_eph: bytesToB64(thresholdEphSig(eph, thresholdIndexOidc(kind, sub, aud, iss))),
  };
}

/** Proves to the threshold nodes that the user has just signed in with Google or Apple. */
export type OidcGate = ReturnType<typeof buildOidcGate>;

interface Posting {
  nodes: readonly ThresholdNode[];
  shares: readonly ShamirShare[];
  meta: ThresholdMeta;
}

interface Recovery {
  nodes: readonly ThresholdNode[];
  k: number;
  /**
   * Whether the secret is the right one. Until it is, more nodes are asked and all combinations of
   * shares are tried, so that one node with a wrong share can't block the recovery.
   */
  fits?: ((secret: Uint8Array) => boolean) | undefined;
}

/** Sends each node its share. Rejects at the first node that fails. */
export const postSharesWeb3 = ({ gate, ...posting }: Posting & { gate: Web3Gate }) =>
  postShares(posting, { web3: gate });

export const postSharesOidc = ({ gate, ...posting }: Posting & { gate: OidcGate }) =>
  postShares(posting, { oidc: gate });

/**
 * Restores the secret from the nodes' shares. `gate` proves that the user controls the wallet. It
 * contains the public key of `eph`, with which the nodes encrypt their answers.
 */
export const recoverSharesWeb3 = (request: Recovery & { gate: Web3Gate; eph: KeyPair }) =>
  recoverSecret(request, { web3: request.gate });

export const recoverSharesOidc = (request: Recovery & { gate: OidcGate; eph: KeyPair }) =>
  recoverSecret(request, { oidc: request.gate });

/** Returns the share that a node stores. Undefined if there is none. */
export const readShare = ({ baseUrl }: ThresholdNode, gate: OidcGate | Web3Gate, eph: KeyPair) =>
  fetchShare(baseUrl, 'id_token' in gate ? { oidc: gate } : { web3: gate }, eph);

export async function backupWeb3({ signer, ...posting }: Posting & { signer: WalletSigner }) {
  const { gate } = await buildWeb3Gate(signer, 'write');
  await postSharesWeb3({ ...posting, gate });
}

export const backupOidc = ({ gate, ...posting }: Posting & { gate: OidcGateInput }) =>
  postSharesOidc({ ...posting, gate: buildOidcGate(gate) });

export const recoverWeb3 = async ({ signer, ...request }: Recovery & { signer: WalletSigner }) =>
  recoverSharesWeb3({ ...request, ...(await buildWeb3Gate(signer, 'read')) });

export const recoverOidc = ({ gate, ...request }: Recovery & { gate: OidcGateInput }) =>
  recoverSharesOidc({ ...request, gate: buildOidcGate(gate), eph: gate.eph });

type NodeGate = { web3: Web3Gate } | { oidc: OidcGate };

async function postShares({ nodes, shares, meta }: Posting, gate: NodeGate): Promise<void> {
  const { k, n, version = DEFAULT_VERSION } = meta;
  for (const { baseUrl, shareIndex } of nodes) {
    const share = shares[shareIndex - 1];
    if (!share) throw new Error(`threshold backup: 缺 share_index=${shareIndex}的分片`);
    await httpPostJson(baseUrl, '/v2/backup', {
      ...gate,
      share: bytesToB64(concatU8(Uint8Array.of(share.x), share.y)),
      meta: { k, n, share_index: shareIndex, version },
    });
  }
}

/**
 * Restores the secret from the nodes' shares. With a wrong password, no combination gives a secret
 * that `fits`. The first one is then returned, and can't decrypt the backup.
 */
async function recoverSecret(
  { nodes, k, eph, fits = () => true }: Recovery & { eph: KeyPair },
  gate: NodeGate,
): Promise<Uint8Array> {
  const shares: ShamirShare[] = [];
  const fitting = createDeferred<Uint8Array>();
  let isSettled = false;
  let first: Uint8Array | undefined;
  let hasFailed = false;

  /** Returns the secret if this share and earlier ones together give the right one. */
  function combine(share: ShamirShare): Uint8Array | undefined {
    for (const others of choose(k - 1, without(share, shares))) {
      const secret = shamirCombine([...others, share]);
      if (fits(secret)) return secret;
      first ??= secret;
    }
    shares.push(share);
    return undefined;
  }

  async function ask({ baseUrl }: ThresholdNode): Promise<void> {
    const share = await fetchShare(baseUrl, gate, eph, first && DOUBT_MS).catch((error) => {
      hasFailed = true;
      return logFailure(`[threshold] 节点 ${baseUrl} 取分片失败:`)(error);
    });
    if (!share || isSettled) return;
    if (shares.some(({ x }) => x === share.x)) {
      console.warn(`[threshold] 节点 ${baseUrl} 返回重复分片 x=${share.x}`);
    }
    try {
      const secret = combine(share);
      if (!secret) return;
      fitting.resolve(secret);
    } catch (error) {
      fitting.reject(error);
    }
    isSettled = true;
  }

  const asked: Promise<void>[] = [];
  for (const node of nodes) {
    const answer = ask(node);
    asked.push(answer);
    await Promise.race([answer, fitting.promise, pause(PATIENCE_MS)]);
    if (isSettled) return fitting.promise;
  }
  await Promise.race([Promise.all(asked), fitting.promise, ...(first ? [pause(DOUBT_MS)] : [])]);
  if (isSettled) return fitting.promise;
  if (first) return first;
  const count = new Set(shares.map(({ x }) => x)).size;
  throw new CodedError(
    // All nodes have answered, and none has a share for this credential.
    count === 0 && !hasFailed ? 'ERR_NOTHING_KEPT' : 'ERR_TOO_FEW_SHARES',
    `threshold recover: 仅取回 ${count}/${k} 片互异分片,无法重组 wrap_key`,
  );
}

/** All combinations of `count` shares. */
function* choose(count: number, shares: readonly ShamirShare[]): Generator<ShamirShare[]> {
  if (count === 0) yield [];
  else {
    for (const [place, share] of shares.entries()) {
      const later = without(share, shares.slice(place + 1));
      for (const others of choose(count - 1, later)) yield [share, ...others];
    }
  }
}

const without = ({ x }: ShamirShare, shares: readonly ShamirShare[]): ShamirShare[] =>
  shares.filter((share) => share.x !== x);

/** Requests a node's share of a key. Returns undefined if the node stores none. */
async function fetchShare(
  baseUrl: string,
  gate: NodeGate,
  eph: KeyPair,
  timeoutMs?: number,
): Promise<ShamirShare | undefined> {
  const reply = await httpPostJson(baseUrl, '/v2/recover', gate, { timeoutMs });
  const { enc_share } = Object(reply) as { enc_share?: string };
  return enc_share ? openThresholdShare(b64ToBytes(enc_share), eph) : undefined;
}
