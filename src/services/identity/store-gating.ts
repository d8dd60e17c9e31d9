import type { BackupGating } from '@/services/store/backup-calls';
import type { OidcGate, Web3Gate } from './backup/threshold-client';

// This file converts the proofs of a sign-in from the form for the threshold nodes to that for
// stores, which name the fields differently.

export type { BackupGating };

export const toStoreOidcGating = (gate: OidcGate): BackupGating => ({
  oidc: {
    idToken: gate.id_token,
    ephPk: gate.eph_pk,
    maxEpoch: gate.max_epoch,
    randomness: gate.randomness,
    sigEph: gate.sig_eph,
  },
});

export const toStoreWalletGating = (gate: Web3Gate): BackupGating => ({
  wallet: {
    address: gate.address,
    challenge: gate.challenge,
    sigWallet: gate.sig_wallet,
    ephPk: gate.eph_pk,
    sigEph: gate.sig_eph,
    maxEpoch: String(gate.max_epoch),
    randomness: gate.randomness,
  },
});
