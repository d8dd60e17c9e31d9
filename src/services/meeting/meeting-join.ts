/**
 * The signed request with which a device asks a media server to let it into a meeting. It is sent
 * in the handshake of the control channel, or as its first frame. The signed bytes may never
 * change:
 *
 *   tag · meeting id · DID · device id · mode · kind · callee · create id · nonce · time · version
 *
 * The callee and the version are preceded by their length in four bytes.
 */

import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { canonicalDid, type Did } from '@/lib/did';
import { parseUrl } from '@/lib/linkify';
import { type Grant, signPayload } from '@/services/crypto/account-keys';
import { base64UrlEncode } from '@/services/crypto/base64url';
import { type KeyPair, randomBytes } from '@/services/crypto/primitives';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { isBareAddress, isSafeAddress } from '@/services/sfu/server-address';
import { u64BE } from '@/services/store/bytes';
import { Join, JoinMode, MeetingKind } from '@/services/wire/gen/signal-v1-meeting';
import { grantToWire } from '@/services/wire/grant-to-wire';

const SIGN_TAG = 'quenda:sfu-meeting-join:v1';
export const MEETING_JOIN_SUBPROTOCOL = 'quenda-meeting-join.v1';
export const MEETING_JOIN_HEADER = 'X-Meeting-Join';

const ID_LENGTH = 16;
const MAX_VERSION_BYTES = 64;
const MAX_TIME = 2n ** 63n - 1n;
const MEETING_ID = /^[\w-]{22}$/;
const CANONICAL_DID = /^did:zq:[0-9a-f]{32}$/;
const API_PATH = '/sfu/v1';

/** The person and device that take part, with the keys for signing. */
export interface MeetingIdentity {
  /** The DID has to be in canonical form. */
  self: { did: Did; deviceId: Uint8Array };
  clientVersion: string;
  signer: KeyPair;
  grant: Grant;
}

export type SignJoin = (join: Partial<Join>) => Promise<Join>;

export const meetingIdentityOf = (
  { did, deviceId, signerSk, signerPub, grant }: DeviceSession,
  clientVersion: string,
): MeetingIdentity => ({
  self: { did: canonicalDid(did), deviceId: hexToBytes(deviceId) },
  clientVersion,
  signer: { secretKey: hexToBytes(signerSk), publicKey: hexToBytes(signerPub) },
  grant,
});

export const isMeetingId = (text: string): boolean => MEETING_ID.test(text);

export const isCanonicalDid = (text: string): boolean => CANONICAL_DID.test(text);

/** Whether the id has 16 bytes that aren't all zero. */
export const isRequestId = (bytes: Uint8Array): boolean =>
  bytes.length === ID_LENGTH && bytes.some(Boolean);

/** A random id for a request, an invitation, or an attempt to create or join a meeting. */
export function meetingRequestId(): Uint8Array {
  const id = randomBytes(ID_LENGTH);
  if (!isRequestId(id)) throw new Error('meeting: random request id is zero');
  return id;
}

/** The bytes of a join that are signed. Fails if a field is invalid. */
export function meetingJoinBytes(join: Join): Uint8Array {
  if (!isValid(join)) throw new Error('meeting Join: invalid signed fields');
  return concatBytes(
    utf8ToBytes(SIGN_TAG + join.meetingId + join.did),
    join.deviceId,
    Uint8Array.of(join.mode, join.kind),
    measured(join.calleeDid),
    join.createId,
    join.nonce,
    u64BE(join.ts),
    measured(join.clientVersion),
  );
}

export function createMeetingJoinSigner(signer: KeyPair, grant: Grant): SignJoin {
  return async (fields) => {
    const join = Join.fromPartial(fields);
    if (grant.did !== join.did) throw new Error('meeting: Grant DID mismatch');
    join.grant = grantToWire(grant);
    join.sigSigner = signPayload(signer, meetingJoinBytes(join));
    return join;
  };
}

export const meetingJoinHeaderValue = (join: Join): string =>
  base64UrlEncode(Join.encode(join).finish());

/** Whether meetings can be opened at this address of a media server's API. */
export function isMeetingApi(address: string): boolean {
  const url = parseUrl(address);
  const path = url?.pathname.replace(/\/$/, '');
  return url !== null && isSafeAddress(url, 'https') && isBareAddress(url) && path === API_PATH;
}

/** The WebSocket address of a meeting. `apiUrl` is the address of its server's API. */
export function meetingChannelUrl(apiUrl: string, meetingId: string): string {
  if (!isMeetingId(meetingId)) throw new Error('meeting: invalid id');
  if (!isMeetingApi(apiUrl)) throw new Error('meeting: expected HTTPS sidecar api_url');
  const url = new URL(apiUrl);
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
  url.pathname = `${API_PATH}/meeting/${meetingId}`;
  return url.href;
}

function isValid(join: Join): boolean {
  const version = utf8ToBytes(join.clientVersion);
  return (
    isMeetingId(join.meetingId) &&
    isCanonicalDid(join.did) &&
    [join.deviceId, join.createId, join.nonce].every(({ length }) => length === ID_LENGTH) &&
    fitsTogether(join) &&
    join.ts > 0n &&
    join.ts <= MAX_TIME &&
    version.length > 0 &&
    version.length <= MAX_VERSION_BYTES &&
    // Text with half a surrogate pair would change on its way, and the signature wouldn't fit.
    new TextDecoder().decode(version) === join.clientVersion
  );
}

/**
 * Whether the fields fit the mode: a device that creates a meeting names its kind and, for a call,
 * the callee. A device that attends one names neither.
 */
function fitsTogether({ mode, kind, did, calleeDid, createId }: Join): boolean {
  if (mode === JoinMode.JOIN_MODE_ATTEND) {
    return kind === MeetingKind.MEETING_KIND_UNSPECIFIED && !calleeDid && !isRequestId(createId);
  }
  if (mode !== JoinMode.JOIN_MODE_CREATE || !isRequestId(createId)) return false;
  return kind === MeetingKind.MEETING_KIND_ONE_TO_ONE
    ? isCanonicalDid(calleeDid) && calleeDid !== did
    : kind === MeetingKind.MEETING_KIND_GROUP && !calleeDid;
}

function measured(text: string): Uint8Array {
  const bytes = utf8ToBytes(text);
  const length = new Uint8Array(4);
  new DataView(length.buffer).setUint32(0, bytes.length);
  return concatBytes(length, bytes);
}
