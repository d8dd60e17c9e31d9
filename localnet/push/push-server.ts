/** The store's endpoints for pushes: which phones want them, and where to send them. */

import { x25519KeyPair } from '@/services/crypto/primitives';
import { sealedBoxOpen } from '@/services/crypto/sealed-box';
import type { push as endpoints } from '../contract/accounts.ts';
import { base64 } from '../fields.ts';
import type { Handlers } from '../http.ts';
import { Refusal } from '../refusal.ts';
import type { State } from '../state.ts';

const PUSH_KEY_ID = 1;

export const pushServer = (state: State): Handlers<typeof endpoints> => ({
  '/v1/push/key/get': () => ({
    keyId: PUSH_KEY_ID,
    pubkey: pushKey(state).publicKey.toString('base64'),
  }),

  '/v1/push/token/put': ({ ownerDid, entry }) => {
    const held = state.pushTokens.get(ownerDid, entry.deviceId);
    // Accepts an entry that the server already has, because the phone repeats its registration if
    // the answer was lost.
    refuseOlder(held, entry);
    if (entry.encToken) openToken(state, entry.encToken);
    if (entry.encToken) state.pushTokens.set([ownerDid, entry.deviceId], entry);
    else state.pushTokens.delete(ownerDid, entry.deviceId);
    return {};
  },

  '/v1/push/bind/put': ({ bind }) => {
    const { groupAddr, groupId, signPub, devTag } = bind;
    const isGroup = state.groupAddresses.get(groupAddr) === groupId;
    const member = isGroup ? state.members.get(groupId, signPub) : undefined;
    if (member?.status !== 'MEMBER_STATUS_ACTIVE') {
      throw new Refusal(403, 'ERR_NOT_A_MEMBER', 'no active member of the group has this key');
    }
    openToken(state, bind.encToken);
    refuseOlder(state.pushBinds.get(groupId, signPub, devTag), bind);
    state.pushBinds.set([groupId, signPub, devTag], bind);
    return {};
  },
});

/**
 * Decrypts the token of a phone. A real store couldn't do this, only the sender of pushes can.
 * Here, both are one server.
 */
export function openToken(state: State, encToken: string) {
  const sealed = Buffer.from(encToken, 'base64');
  try {
    if (sealed.readUInt32BE() !== PUSH_KEY_ID) throw new Error('sealed for another key');
    const { publicKey, secretKey } = pushKey(state);
    const opened = sealedBoxOpen(publicKey, secretKey, sealed.subarray(4));
    return {
      did: base64(opened.subarray(0, 16)),
      deviceId: base64(opened.subarray(16, 32)),
      token: Buffer.from(opened.subarray(32)).toString(),
    };
  } catch (error) {
    throw new Refusal(400, 'ERR_BAD_REQUEST', `the push token does not open: ${error}`);
  }
}

function pushKey({ secrets }: State): { publicKey: Buffer; secretKey: Buffer } {
  const stored = secrets.get('push-key') ?? newKey();
  secrets.set(['push-key'], stored);
  const bytes = Buffer.from(stored, 'base64');
  return { secretKey: bytes.subarray(0, 32), publicKey: bytes.subarray(32) };
}

function newKey(): string {
  const { secretKey, publicKey } = x25519KeyPair();
  return base64(Buffer.concat([secretKey, publicKey]));
}

function refuseOlder(held: { ver: string } | undefined, next: { ver: string }): void {
  if (held && BigInt(next.ver) < BigInt(held.ver)) {
    throw new Refusal(412, 'ERR_STALE_VERSION', `version ${held.ver} is held already`);
  }
}
