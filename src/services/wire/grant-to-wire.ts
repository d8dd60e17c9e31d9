import { hexToBytes } from '@noble/hashes/utils.js';
import { bodyOf } from '@/lib/did';
import type { Grant } from '@/services/crypto/account-keys';
import type { Grant as WireGrant } from './gen/common-v1-crypto';

export const grantToWire = ({ signerPub, did, sigAcctIK }: Grant): WireGrant => ({
  signerPub: hexToBytes(signerPub),
  did: hexToBytes(bodyOf(did)),
  sigAcctIk: hexToBytes(sigAcctIK),
});
