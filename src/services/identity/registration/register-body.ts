import type { ProverResult, WalletProverResult } from '@/services/identity/prover-client';
import type { RegistrationBody } from '@/services/store/account-calls';
import { hexToB64, utf8ToB64 } from '@/services/store/bytes';

export type RegisterBody = RegistrationBody;

/** How the fee for a wallet identity was paid. Without a `txHash`, nothing of this is sent. */
export interface FeePayment {
  chain?: string;
  /** The hash of the transaction that paid the fee, in hexadecimal, with or without "0x". */
  txHash?: string;
  payer?: string;
}

export function buildRegisterBody(
  { proof, publicSignals }: ProverResult | WalletProverResult,
  device: Pick<RegisterBody, 'accountIkPub' | 'firstDevice'>,
  { chain, txHash, payer }: FeePayment = {},
): RegisterBody {
  const { nonce, accountSeed, ephPkHi, ephPkLo, maxEpoch } = publicSignals;
  const claims = 'audHash' in publicSignals ? publicSignals : NO_CLAIMS;
  return {
    groth16Proof: typeof proof === 'string' ? proof : groth16ProofB64(proof),
    publicSignals: {
      nonce,
      accountSeed,
      audHash: claims.audHash,
      issHash: claims.issHash,
      pubkeyHash: claims.pubkeyHash,
      ephPkHi,
      ephPkLo,
      maxEpoch: String(maxEpoch),
    },
    ...device,
    ...(txHash && { chain, txHash: hexToB64(txHash), payer }),
  };
}

const NO_CLAIMS = { audHash: '', issHash: '', pubkeyHash: '' };

export const groth16ProofB64 = ({ piA, piB, piC, protocol, curve }: ProverResult['proof']) =>
  utf8ToB64(JSON.stringify({ pi_a: piA, pi_b: piB, pi_c: piC, protocol, curve }));
