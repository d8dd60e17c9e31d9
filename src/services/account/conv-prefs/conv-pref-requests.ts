import { hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { receivedInteger } from '@/lib/received-values';
import { sessionOf } from '@/services/contacts/request-parts';
import { did16 } from '@/services/e2ee/device-signer';
import { b64ToBytes, b64ToHex, bytesToB64 } from '@/services/store/bytes';
import { receivedVersion } from '@/services/store/received-version';
import {
  concat,
  postSignedRead,
  postStore,
  u64BE,
  utf8,
  wireProof,
} from '@/services/store/signed-request';
import { resolveStoreForDid } from '@/services/store/store-route';
import { wireDid } from '@/services/store/wire-did';

// This file sends the requests for the conversation settings that the user's devices share through
// the store.

const ACCOUNT_CHANGED = 'ERR_CONV_PREF_ACCOUNT_CHANGED';

const PAGE_LIMIT = 100;
const MOST_PAGES = 50;

/** A conversation's settings as the store keeps them. Times that aren't set are 0. */
export interface ConvPref {
  /** The id of the conversation: 64 hexadecimal digits. */
  sessionAddr: string;
  pinned: boolean;
  pinnedAt: number;
  muted: boolean;
  muteUntil: number;
  hidden: boolean;
  deleted: boolean;
  readWm: number;
  version: number;
  updatedAt: number;
  /** Set by the store. It grows with every record that a device of the identity writes. */
  ownerSeq: number;
  /**
   * The user's private note about a group, encrypted, in base64. An empty text removes the note, a
   * missing one leaves it unchanged.
   */
  encryptedGroupDescription?: string;
}

export function addr32(sessionId: string): Uint8Array {
  const hex = sessionId.trim().toLowerCase();
  if (!/^[0-9a-f]{64}$/.test(hex)) {
    throw new Error(`sessionAddr 必须是 32 字节(64 位 hex),实际:${sessionId.length} 字符`);
  }
  return hexToBytes(hex);
}

export const toWire = (pref: ConvPref) => ({
  ...(pref.encryptedGroupDescription !== undefined && {
    encryptedGroupDescription: pref.encryptedGroupDescription,
  }),
  sessionAddr: bytesToB64(addr32(pref.sessionAddr)),
  pinned: pref.pinned,
  pinnedAt: `${pref.pinnedAt}`,
  muted: pref.muted,
  muteUntil: `${pref.muteUntil}`,
  hidden: pref.hidden,
  deleted: pref.deleted,
  readWm: `${pref.readWm}`,
  version: `${pref.version}`,
  updatedAt: `${pref.updatedAt}`,
});

type WireConvPref = Partial<ReturnType<typeof toWire> & { ownerSeq: string }>;

export const fromWire = (pref: WireConvPref): ConvPref => ({
  ...(pref.encryptedGroupDescription !== undefined && {
    encryptedGroupDescription: pref.encryptedGroupDescription,
  }),
  sessionAddr: b64ToHex(pref.sessionAddr ?? ''),
  pinned: pref.pinned === true,
  pinnedAt: orZero(pref.pinnedAt),
  muted: pref.muted === true,
  muteUntil: orZero(pref.muteUntil),
  hidden: pref.hidden === true,
  deleted: pref.deleted === true,
  readWm: orZero(pref.readWm),
  version: receivedVersion(pref.version),
  updatedAt: orZero(pref.updatedAt),
  ownerSeq: orZero(pref.ownerSeq),
});

const orZero = (value: unknown): number => receivedInteger(value) ?? 0;

/** The bytes that the device signs in each request. */
export const convPrefCanon = {
  put: (did: Did, pref: ConvPref, time: number): Uint8Array =>
    concat(
      utf8(`quenda:conv-pref-put:${pref.encryptedGroupDescription === undefined ? 'v1' : 'v2'}`),
      did16(did),
      addr32(pref.sessionAddr),
      u64BE(pref.version),
      u64BE(time),
      b64ToBytes(pref.encryptedGroupDescription ?? ''),
    ),
  get: (did: Did, sessionId: string, time: number): Uint8Array =>
    concat(utf8('quenda:conv-pref-get:v1'), did16(did), addr32(sessionId), u64BE(time)),
  list: (did: Did, sinceOwnerSeq: number, time: number): Uint8Array =>
    concat(utf8('quenda:conv-pref-list:v1'), did16(did), u64BE(sinceOwnerSeq), u64BE(time)),
};

/**
 * Sends the user's settings of a conversation to the store. If they don't contain the user's
 * private note about the group, the store keeps the old note.
 */
export async function putConvPref(pref: ConvPref, owner?: Did): Promise<void> {
  const session = await sessionOf(owner, ACCOUNT_CHANGED);
  const wire = toWire(pref);
  const store = await resolveStoreForDid(session.did);
  const now = serverTimeNow();
  await postStore('convPref.put', store, '/v1/conv-prefs/put', {
    ownerDid: wireDid(session.did),
    pref: wire,
    ...wireProof(session, now, convPrefCanon.put(session.did, pref, now)),
  });
}

export async function getConvPref(
  sessionId: string,
  owner?: Did,
): Promise<{ pref?: ConvPref; found: boolean }> {
  const session = await sessionOf(owner, ACCOUNT_CHANGED);
  const sessionAddr = bytesToB64(addr32(sessionId));
  const { found, pref } = await postSignedRead<{ found: boolean; pref: WireConvPref }>(
    'convPref.get',
    await resolveStoreForDid(session.did),
    '/v1/conv-prefs/get',
    () => {
      const now = serverTimeNow();
      const proof = wireProof(session, now, convPrefCanon.get(session.did, sessionId, now));
      return { ownerDid: wireDid(session.did), sessionAddr, ...proof };
    },
  );
  return found && pref ? { pref: fromWire(pref), found } : { found: false };
}

/**
 * Returns one page of the records written after `sinceOwnerSeq`. An empty cursor requests the first
 * page, and is returned with the last one.
 */
export async function listConvPrefs(
  sinceOwnerSeq: number,
  cursor = '',
  limit = PAGE_LIMIT,
  owner?: Did,
): Promise<{ prefs: ConvPref[]; nextCursor: string; reachedEnd: boolean; maxOwnerSeq: number }> {
  const session = await sessionOf(owner, ACCOUNT_CHANGED);
  const reply = await postSignedRead<{
    prefs: WireConvPref[];
    nextCursor: string;
    reachedEnd: boolean;
    maxOwnerSeq: string;
  }>('convPref.list', await resolveStoreForDid(session.did), '/v1/conv-prefs/list', () => {
    const now = serverTimeNow();
    return {
      ownerDid: wireDid(session.did),
      sinceOwnerSeq: `${sinceOwnerSeq}`,
      ...(cursor && { cursor }),
      limit,
      ...wireProof(session, now, convPrefCanon.list(session.did, sinceOwnerSeq, now)),
    };
  });
  const prefs = (reply.prefs ?? []).map(fromWire);
  return {
    prefs,
    nextCursor: reply.nextCursor ?? '',
    reachedEnd: reply.reachedEnd === true,
    maxOwnerSeq: orZero(reply.maxOwnerSeq) || sinceOwnerSeq,
  };
}

/**
 * Loads the conversation settings that were changed after `sinceOwnerSeq`. If a page is missing,
 * `maxOwnerSeq` doesn't grow, so that the same changes are loaded again next time.
 */
export async function listAllConvPrefs(
  sinceOwnerSeq: number,
  mostPages = MOST_PAGES,
  list = listConvPrefs,
  owner?: Did,
): Promise<{ prefs: ConvPref[]; maxOwnerSeq: number }> {
  const prefs: ConvPref[] = [];
  let cursor = '';
  for (let page = 0; page < mostPages; page += 1) {
    const reply = await list(sinceOwnerSeq, cursor, undefined, owner);
    prefs.push(...reply.prefs);
    if (reply.reachedEnd) {
      // The store isn't believed if it names a higher number than that of the newest loaded change:
      // the changes in between would never be loaded.
      const newest = Math.max(sinceOwnerSeq, ...prefs.map(({ ownerSeq }) => ownerSeq));
      return { prefs, maxOwnerSeq: Math.min(reply.maxOwnerSeq, newest) };
    }
    if (!reply.nextCursor) {
      console.warn('[convPref] 未 reachedEnd 但缺 nextCursor,本轮不推进水位');
      return { prefs, maxOwnerSeq: sinceOwnerSeq };
    }
    cursor = reply.nextCursor;
  }
  console.warn(`[convPref] 翻页超过 ${mostPages} 页仍未结束,本轮不推进水位(避免漏掉未拉到的变更)`);
  return { prefs, maxOwnerSeq: sinceOwnerSeq };
}
