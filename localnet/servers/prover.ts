/**
 * Calculates the identity that belongs to a credential. Its proofs are empty, because nobody checks
 * them in this network.
 */

import { utf8ToBytes } from '@noble/hashes/utils.js';
import { hashBytesToFieldWithLen } from '@/services/crypto/field-hash';
import {
  accountSeedOidc,
  accountSeedWallet,
  canonicalOidcAud,
  didFromAccountSeed,
} from '@/services/identity/account-seed';
import { walletLoginMessage } from '@/services/identity/wallet-login-message';
import type { prover as endpoints } from '../contract/sign-in.ts';
import { type SignIns, signingWallet } from '../gates.ts';
import type { Handlers } from '../http.ts';
import { Refusal } from '../refusal.ts';

interface Material {
  eph_pk: string;
  max_epoch: number;
  randomness: string;
}

export function proverServer(signIns: SignIns): Handlers<typeof endpoints> {
  const signalsOf = (seed: bigint, { eph_pk, max_epoch, randomness }: Material) => ({
    did: didFromAccountSeed(seed),
    account_seed: String(seed),
    nonce: signIns.nonce(
      Buffer.from(eph_pk, 'hex'),
      BigInt(max_epoch),
      Buffer.from(BigInt(randomness).toString(16).padStart(32, '0'), 'hex'),
    ),
    eph_pk_hi: String(BigInt(`0x${eph_pk.slice(0, 32)}`)),
    eph_pk_lo: String(BigInt(`0x${eph_pk.slice(32)}`)),
    max_epoch,
  });

  return {
    '/healthz': () => ({}),
    '/v0/prove': ({ jwt, kind, salt, ...material }) => {
      const claims = signIns.claims(jwt);
      if (claims?.kind !== kind) {
        throw new Refusal(401, 'ERR_BAD_TOKEN', 'the local sign-in page did not issue this token');
      }
      const { sub, aud, iss } = claims;
      const signals = signalsOf(accountSeedOidc(kind, sub, aud, iss, BigInt(salt)), material);
      if (signals.nonce !== claims.nonce) {
        throw new Refusal(401, 'ERR_BAD_TOKEN', 'the id token is not bound to the key');
      }
      return {
        proof: { pi_a: [], pi_b: [], pi_c: [], protocol: 'none', curve: 'bn128' },
        public_signals: {
          ...signals,
          aud_hash: hashOf(canonicalOidcAud(kind, aud)),
          iss_hash: hashOf(iss),
          pubkey_hash: '0',
        },
      };
    },
    '/v0/prove-wallet': ({ signature, salt, ...material }) => {
      const text = walletLoginMessage(Buffer.from(material.eph_pk, 'hex'), material.max_epoch);
      const wallet = signingWallet(utf8ToBytes(text), Buffer.from(signature, 'hex'));
      if (!wallet) throw new Refusal(401, 'ERR_BAD_SIGNATURE', 'no wallet has signed the login');
      const seed = accountSeedWallet(Buffer.from(wallet).toString('hex'), BigInt(salt));
      return { proof: 'none', public_signals: signalsOf(seed, material) };
    },
  };
}

const hashOf = (claim: string) => String(hashBytesToFieldWithLen(utf8ToBytes(claim), 120));
