/** The servers that recover an identity: the store of backups, and the nodes with key shares. */

import { primitives } from '@/platform/primitives';
import { sealToBox } from '@/services/crypto/sealed-box';
import { thresholdIndexWallet } from '@/services/crypto/threshold';
import type { backups, threshold } from '../contract/sign-in.ts';
import type { Request } from '../endpoint.ts';
import { indexOfClaims, type SignIns } from '../gates.ts';
import type { Handlers } from '../http.ts';
import type { State } from '../state.ts';

export const backupsServer = (state: State, now: () => number): Handlers<typeof backups> => ({
  '/v1/backup/put': ({ index, blobs }) => {
    state.backups.set([index], blobs);
    return {};
  },
  '/v1/backup/get': ({ index }) => {
    const blobs = state.backups.get(index);
    return blobs ? { found: true, blobs } : { found: false };
  },
  '/v1/backup/delete': ({ index }) => ({ deleted: state.backups.delete(index) }),
  '/v1/pwhint/put': ({ index, hint }) => {
    state.hints.set([index], hint);
    return { storedAt: String(now()) };
  },
  '/v1/pwhint/get': ({ index }) => {
    const hint = state.hints.get(index);
    return hint ? { found: true, hint } : { found: false };
  },
});

/** One of the threshold nodes. Each keeps one share of every backup's key. */
export function thresholdServer(
  { shares }: State,
  node: string,
  signIns: SignIns,
): Handlers<typeof threshold> {
  type Gates = Request<(typeof threshold)['/v2/recover']>;

  const indexOf = ({ oidc, web3 }: Gates): string => {
    const claims = oidc && signIns.claims(oidc.id_token);
    const index = claims
      ? indexOfClaims(claims)
      : thresholdIndexWallet(Buffer.from(web3?.address ?? '', 'base64'));
    return Buffer.from(index).toString('base64');
  };

  return {
    '/v2/backup': (request) => {
      shares.set([node, indexOf(request)], request.share);
      return {};
    },
    '/v2/recover': (request) => {
      const share = shares.get(node, indexOf(request));
      const ephPk = (request.oidc ?? request.web3)?.eph_pk;
      if (!share || !ephPk) return {};
      const reader = primitives.ed25519.toX25519PublicKey(Buffer.from(ephPk, 'base64'));
      const sealed = sealToBox(reader, Buffer.from(share, 'base64'));
      return { enc_share: Buffer.from(sealed).toString('base64') };
    },
  };
}
