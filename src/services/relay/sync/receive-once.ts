import { bytesToHex } from '@noble/hashes/utils.js';
import { did16 } from '@/services/e2ee/device-signer';
import { sessionAddr } from '@/services/relay/addresses';
import { pullSession } from '@/services/relay/inbound/session-pull';
import { withCursor } from './pull-cursors';

type PullOptions = Omit<Parameters<typeof pullSession>[0], 'cursor'>;

/** Fetches the next page of the messages with a peer from the store. */
export function receiveOnce(options: PullOptions): ReturnType<typeof pullSession> {
  const { selfDid, peerDid } = options;
  const address = bytesToHex(sessionAddr(did16(selfDid), did16(peerDid)));
  return withCursor(selfDid, address, (cursor) => pullSession({ ...options, cursor }));
}
