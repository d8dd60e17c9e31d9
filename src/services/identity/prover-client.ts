import '@/core/app-core';
import { coreConfig } from '@/core/runtime';
import { httpPostJson } from '@/services/http/json-client';
import type { ProveInput } from './zk-material';

/** The timeout is long because creating a proof can take the server several minutes. */
const TIMEOUT_MS = 180_000;

/** The proof of a sign-in with Google or Apple. Large numbers are decimal texts. */
export type ProverResult = Awaited<ReturnType<typeof prove.prove>>;
/** The `proof` has the form that the store expects. This app only passes it on. */
export type WalletProverResult = Awaited<ReturnType<typeof prove.proveWallet>>;

/** The public part of a proof, as the prover sends it. Any field may be missing. */
interface Signals {
  did?: string;
  account_seed?: string;
  nonce?: string;
  aud_hash?: string;
  iss_hash?: string;
  pubkey_hash?: string;
  eph_pk_hi?: string;
  eph_pk_lo?: string;
  max_epoch?: number;
}
interface Proof {
  pi_a?: unknown[];
  pi_b?: unknown[];
  pi_c?: unknown[];
  protocol?: string;
  curve?: string;
}

/**
 * Requests a proof of the sign-in. It shows which identity somebody has here, but not their account
 * with Google, Apple or the wallet.
 */
export const prove = {
  async prove({ jwt, kind, ...material }: ProveInput) {
    const body = { jwt, ...wireMaterial(material), kind };
    const { proof, signals } = await ask<Proof>('/v0/prove', body);
    return {
      proof: {
        piA: proof?.pi_a ?? [],
        piB: proof?.pi_b ?? [],
        piC: proof?.pi_c ?? [],
        protocol: proof?.protocol ?? '',
        curve: proof?.curve ?? '',
      },
      publicSignals: {
        ...sharedSignals(signals),
        audHash: signals.aud_hash ?? '',
        issHash: signals.iss_hash ?? '',
        pubkeyHash: signals.pubkey_hash ?? '',
      },
    };
  },

  /**
   * Requests a proof that the user has a certain wallet. `signature` is the wallet's, in
   * hexadecimal, for the text from `walletLoginMessage`.
   */
  async proveWallet({
    signature,
    ...material
  }: Omit<ProveInput, 'jwt' | 'kind'> & { signature: string }) {
    const body = { signature, ...wireMaterial(material), kind: 'wallet' };
    const { proof, signals } = await ask<string>('/v0/prove-wallet', body);
    return { proof: proof ?? '', publicSignals: sharedSignals(signals) };
  },
};

async function ask<P>(path: string, body: object): Promise<{ proof?: P; signals: Signals }> {
  const reply = await httpPostJson(coreConfig().proverBaseUrl, path, body, {
    timeoutMs: TIMEOUT_MS,
  });
  const { proof, public_signals } = Object(reply) as { proof?: P; public_signals?: Signals };
  return { proof, signals: public_signals ?? {} };
}

const wireMaterial = ({ ephPk, maxEpoch, randomness, salt }: Omit<ProveInput, 'jwt' | 'kind'>) => ({
  eph_pk: ephPk,
  max_epoch: maxEpoch,
  randomness,
  salt,
});

const sharedSignals = (signals: Signals) => ({
  did: signals.did ?? '',
  /** The identity's DID is derived from this value. */
  accountSeed: signals.account_seed ?? '',
  nonce: signals.nonce ?? '',
  ephPkHi: signals.eph_pk_hi ?? '',
  ephPkLo: signals.eph_pk_lo ?? '',
  maxEpoch: signals.max_epoch ?? 0,
});
