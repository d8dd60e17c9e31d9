/**
 * Tokens with which a device enters the rooms of media servers. For a call or conference, the
 * server sends one over the meeting's channel. Only the developers' test page, which enters a room
 * without a meeting, sends a signed request for one.
 *
 * The signed bytes may never change: tag · meeting id · DID · 16 random bytes · time, 104 bytes.
 */

import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import { canonicalDid, type Did, didHex } from '@/lib/did';
import { CodedError, messageOf } from '@/lib/errors';
import { decodeJwtPayload } from '@/lib/jwt-payload';
import { parseUrl } from '@/lib/linkify';
import { createSharedRuns } from '@/lib/shared-runs';
import { type Grant, signPayload } from '@/services/crypto/account-keys';
import { randomBytes } from '@/services/crypto/primitives';
import { httpPostJson } from '@/services/http/json-client';
import { ServiceError } from '@/services/http/service-error';
import { isCanonicalDid, isMeetingId } from '@/services/meeting/meeting-join';
import { bytesToB64, hexToB64, u64BE } from '@/services/store/bytes';
import type { MediaTicket } from '@/services/wire/gen/signal-v1-meeting';
import { isSafeAddress } from './server-address';
import type { SfuCandidate } from './sfu-record';
import { normalizeWsUrl } from './ws-url';

const SIGN_TAG = 'quenda:sfu-token:v1';
const NONCE_SIZE = 16;
const MAX_ATTEMPTS = 3;
/** A token that expires sooner than this is replaced. */
const RENEW_BEFORE_MS = 15_000;
const TIMEOUT_MS = 8000;

/** Errors that every server would return, so that asking another one is useless. */
const FINAL_CODES = ['ERR_BAD_REQUEST', 'ERR_NOT_ELIGIBLE', 'ERR_NOT_HOST'];
const PASSING_CODES = [
  'ERR_REPLAY_SUSPECTED',
  'ERR_OVERLOADED',
  'ERR_RATE_LIMITED',
  'ERR_UPSTREAM',
  'ERR_NETWORK',
  'ERR_TIMEOUT',
  'ERR_SERVER',
];

export interface RoomToken {
  jwt: string;
  wsUrl: string;
  /** The name by which the room knows this device. */
  identity: string;
  /** In server time. */
  expiresAt: number;
  roomExisted: boolean;
  numParticipants: number;
  /** The id of the media server that the token is for. */
  peerId: string;
  meetingId: string;
}

interface TokenRequest {
  meetingId: string;
  did: Did;
  nonce: Uint8Array;
  ts: number;
}

export interface TokenSigner {
  signTokenRequest(
    request: TokenRequest & { signedBytes: Uint8Array },
  ): Promise<{ sig_signer: string; grant: object }>;
}

export interface TokenOptions {
  maxAttempts?: number;
  timeoutMs?: number;
  onCandidateFailed?(peerId: string, why: string): void;
}

type TokenSource = Pick<SfuCandidate, 'peerId' | 'apiUrl'>;

/**
 * The token or ticket can't be used: it is for another identity or room, expired or damaged, for
 * example.
 */
export class TokenVerifyError extends CodedError {
  override name = 'TokenVerifyError';

  constructor(message: string) {
    super('ERR_TOKEN_MISMATCH', message);
  }
}

export function tokenSignedBytes({ meetingId, did, nonce, ts }: TokenRequest): Uint8Array {
  assertMeetingId(meetingId);
  if (!isCanonicalDid(did)) {
    throw badRequest(`did 形式非法(需 did:zq: + 32 位小写 hex):${did}`);
  }
  if (nonce.length !== NONCE_SIZE) {
    throw badRequest(`nonce 必须 ${NONCE_SIZE} 字节,实际 ${nonce.length}`);
  }
  return concatBytes(utf8ToBytes(SIGN_TAG + meetingId + did), nonce, u64BE(ts));
}

/** Creates the function that signs requests for tokens. The keys are in hex. */
export function createTokenSigner(keys: {
  signerSk: string;
  signerPub: string;
  grant: Grant;
}): TokenSigner {
  const { signerPub, did, sigAcctIK } = keys.grant;
  const grant = {
    signer_pub: hexToB64(signerPub),
    did: hexToB64(didHex(did)),
    sig_acct_ik: hexToB64(sigAcctIK),
  };
  const keyPair = { secretKey: hexToBytes(keys.signerSk), publicKey: hexToBytes(keys.signerPub) };
  return {
    signTokenRequest: async ({ signedBytes }) => ({
      sig_signer: bytesToB64(signPayload(keyPair, signedBytes)),
      grant,
    }),
  };
}

/**
 * Asks one server after another for a token. Stops at an error that all servers would return, and
 * at a token for another identity or room.
 */
export async function exchangeToken(
  candidates: readonly TokenSource[],
  meetingId: string,
  did: Did,
  signer: TokenSigner,
  { maxAttempts = MAX_ATTEMPTS, timeoutMs, onCandidateFailed }: TokenOptions = {},
): Promise<RoomToken> {
  assertMeetingId(meetingId);
  if (candidates.length === 0) {
    throw new ServiceError('ERR_NETWORK', '[sfu-token] 没有可用的 SFU 候选');
  }
  const identity = canonicalDid(did);
  let failure: unknown;

  for (const candidate of candidates.slice(0, maxAttempts)) {
    try {
      return await requestToken(candidate, { meetingId, did: identity }, signer, timeoutMs);
    } catch (error) {
      const { peerId } = candidate;
      const why = describeErr(error);
      if (error instanceof TokenVerifyError) onCandidateFailed?.(peerId, why);
      else if (!mayHelpElsewhere(error)) {
        console.warn(`[sfu-token] ${peerId} 换 token 失败且不可 failover:${why}`);
      } else {
        console.warn(`[sfu-token] ${peerId} 换 token 失败,试下一个候选:${why}`);
        onCandidateFailed?.(peerId, why);
        failure = error;
        continue;
      }
      throw error;
    }
  }
  throw failure instanceof Error
    ? failure
    : new ServiceError('ERR_NETWORK', '[sfu-token] 所有候选均换不到 token');
}

async function requestToken(
  { peerId, apiUrl }: TokenSource,
  { meetingId, did }: Pick<TokenRequest, 'meetingId' | 'did'>,
  signer: TokenSigner,
  timeoutMs = TIMEOUT_MS,
): Promise<RoomToken> {
  const nonce = randomBytes(NONCE_SIZE);
  const ts = Math.trunc(serverTimeNow());
  const request = { meetingId, did, nonce, ts };
  const signed = await signer.signTokenRequest({
    ...request,
    signedBytes: tokenSignedBytes(request),
  });
  const body = { meeting_id: meetingId, did, nonce: bytesToB64(nonce), ts, ...signed };
  const reply = Object(await httpPostJson(apiUrl, '/token', body, { timeoutMs }));
  const { jwt, ws_url: wsUrl, identity, expires_at: expiresAt } = reply;
  if (typeof jwt !== 'string' || typeof wsUrl !== 'string')
    throw new Error('[sfu-token] 响应不完整');
  assertMatches({ jwt, identity }, { identity: did, meetingId });
  return {
    jwt,
    wsUrl: normalizeWsUrl(wsUrl),
    identity,
    expiresAt: Number(expiresAt),
    roomExisted: reply.room_existed === true,
    numParticipants: Number(reply.num_participants),
    peerId,
    meetingId,
  };
}

/** Turns the ticket that the media server has sent over the control channel into a room token. */
export function roomTokenFromMeetingTicket(
  { jwt, wsUrl, identity, expiresAtMs }: MediaTicket,
  expected: { now: number; identity: string; meetingId: string; peerId: string },
): RoomToken {
  const { now, meetingId, peerId } = expected;
  const expiresAt = Number(expiresAtMs);
  if (!Number.isSafeInteger(expiresAt) || expiresAt <= now) {
    throw new TokenVerifyError('meeting ticket expired');
  }
  const { exp, video } = assertMatches({ jwt, identity }, expected);
  const isValid = Number(exp) * 1000 > now && video.roomJoin === true && !mayManage(video);
  if (!isValid) throw new TokenVerifyError('meeting ticket invalid grants or expiry');
  const url = parseUrl(wsUrl);
  if (!url || !isSafeAddress(url, 'wss')) {
    throw new TokenVerifyError('meeting media endpoint must be WSS');
  }
  return {
    jwt,
    wsUrl: normalizeWsUrl(wsUrl),
    identity,
    expiresAt,
    roomExisted: true,
    numParticipants: 0,
    peerId,
    meetingId,
  };
}

/**
 * Checks that the token is for this identity and room. With another identity, the media would be
 * encrypted for somebody else: all others would see noise, without any error. The token's signature
 * is checked by the server.
 */
function assertMatches(
  { jwt, identity }: { jwt: string; identity: unknown },
  expected: { identity: string; meetingId: string },
) {
  const claims = decodeJwtPayload(jwt);
  if (!claims) throw new TokenVerifyError('[sfu-token] JWT 解不开(格式非法),拒绝入会');
  const named = claims.identity || claims.sub;
  if (named !== expected.identity) {
    throw new TokenVerifyError(
      `[sfu-token] JWT 的 identity 与本端预期不一致,拒绝入会。预期 ${expected.identity} / JWT ${named}。若强行入会,症状会是「有画面框但全是雪花」且不报错。`,
    );
  }
  if (identity !== expected.identity) {
    throw new TokenVerifyError(
      `[sfu-token] 响应体 identity(${identity})与 JWT 内(${named})不一致,拒绝入会`,
    );
  }
  const video = Object(claims.video) as Record<string, unknown>;
  if (video.room !== expected.meetingId) {
    throw new TokenVerifyError(
      `[sfu-token] JWT 的 video.room(${video.room})≠ 本会议 ${expected.meetingId},拒绝入会`,
    );
  }
  if (mayManage(video)) {
    console.warn(
      '[sfu-token] JWT 携带了本不该有的管理权限位(roomCreate/roomAdmin/roomList),节点实现可疑',
    );
  }
  if (video.roomJoin !== true) {
    console.warn('[sfu-token] JWT 的 video.roomJoin 不为 true,建连可能失败');
  }
  return { exp: claims.exp, video };
}

const mayManage = ({ roomCreate, roomAdmin, roomList }: Record<string, unknown>): boolean =>
  Boolean(roomCreate || roomAdmin || roomList);

function mayHelpElsewhere(error: unknown): boolean {
  if (!(error instanceof ServiceError)) return true;
  const { code, status = 0 } = error;
  if (code === 'ERR_NOT_HOST') {
    console.warn('[sfu-token] 换 token 收到 ERR_NOT_HOST —— 该码本只属 /moderate,节点实现可疑');
  }
  return PASSING_CODES.includes(code) || (!FINAL_CODES.includes(code) && status >= 500);
}

/** The message of an error, with the code, status and trace id that the server has sent. */
export function describeErr(error: unknown): string {
  if (!(error instanceof ServiceError)) return messageOf(error);
  const { message, code, status, traceId } = error;
  const details = [`code=${code}`, status && `status=${status}`, traceId && `trace_id=${traceId}`];
  return `${message}(${details.filter(Boolean).join(' ')})`;
}

function assertMeetingId(meetingId: string): void {
  if (!isMeetingId(meetingId)) {
    throw badRequest(`meetingId 形式非法(需 22 位 base64url):${meetingId}`);
  }
}

const badRequest = (text: string) => new ServiceError('ERR_BAD_REQUEST', `[sfu-token] ${text}`);

/** Keeps tokens until shortly before they expire. */
export function createRoomTokenCache() {
  const tokens = new Map<string, RoomToken>();
  const exchanges = createSharedRuns<RoomToken>();
  const keyOf = (meetingId: string, did: Did): string => `${meetingId}|${canonicalDid(did)}`;
  const isGood = (token: RoomToken | undefined, now = serverTimeNow()): token is RoomToken =>
    token !== undefined && token.expiresAt - now > RENEW_BEFORE_MS;

  return {
    /**
     * Returns the kept token, or requests a new one. If several callers need a token for the same
     * meeting, they share one request.
     */
    async get(...asked: Parameters<typeof exchangeToken>): Promise<RoomToken> {
      const [, meetingId, did] = asked;
      const key = keyOf(meetingId, did);
      const held = tokens.get(key);
      if (isGood(held)) return held;
      return exchanges.run(key, async () => {
        const token = await exchangeToken(...asked);
        tokens.set(key, token);
        return token;
      });
    },

    /**
     * Forgets a token with which a connection has failed, so that the next attempt requests a new
     * one.
     */
    invalidate: (meetingId: string, did: Did): void => void tokens.delete(keyOf(meetingId, did)),
  };
}

export const roomTokenCache = createRoomTokenCache();
