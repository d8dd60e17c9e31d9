import type { DeviceSession } from '@/services/e2ee/device-record';
import { sign } from '@/services/e2ee/device-signer';
import { hexToB64 } from '@/services/store/bytes';
import { wireDid } from '@/services/store/wire-did';

/** Signs a request to the name server, whose field names differ from those of the stores. */
export const nameServerProof = (session: DeviceSession, signed: Uint8Array) => ({
  sig_signer: sign(session, signed),
  grant: {
    signer_pub: hexToB64(session.grant.signerPub),
    did: wireDid(session.grant.did),
    sig_acct_ik: hexToB64(session.grant.sigAcctIK),
  },
});
