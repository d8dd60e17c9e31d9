/**
 * The record in which a media server describes itself. Relays pass it on, but aren't trusted: the
 * server signs the record, and the key for checking the signature is part of its peer id.
 *
 * The signature covers `SIGN_TAG` and the received bytes of the record without field 11, which is
 * the signature itself. So a server may add fields and order them freely.
 */

import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { serverTimeNow } from '@/core/server-clock';
import { messageOf } from '@/lib/errors';
import { verifyPayloadSig } from '@/services/crypto/account-keys';
import { isMeetingApi } from '@/services/meeting/meeting-join';
import { Reader } from '@/services/wire/wire-io';
import { base58Decode, PeerIdError, peerIdToEd25519Pub } from './peer-id';
import { normalizeWsUrl } from './ws-url';

const SIGN_TAG = 'quenda:sfu-record:v1';
const SIGNATURE = 11;
/** How old, or how far in the future, a media server's signed description of itself may be. */
const FRESHNESS_WINDOW_MS = 600_000;

/** A media server that may host a call. */
export interface SfuCandidate {
  peerId: string;
  wsUrl: string;
  apiUrl: string;
  region?: string;
  advertisedAt?: number;
  turnHost?: string;
  version?: string;
  maxParticipants?: number;
  maxRooms?: number;
  ttlSec?: number;
}

type Reason = 'address' | 'decode' | 'peer_id_undecodable' | 'peer_id_mismatch' | 'sig' | 'stale';

export class SfuRecordError extends Error {
  override name = 'SfuRecordError';

  constructor(
    readonly reason: Reason,
    message: string,
  ) {
    super(`[sfu-discovery] ${message}`);
  }
}

export interface ReportedSfu {
  /** The media server's id, as told by the relay. */
  peerId: string;
  record: Uint8Array;
}

export interface RejectedSfu {
  peerId: string;
  reason: Reason;
  message: string;
}

export function decodeSfuRecord(bytes: Uint8Array) {
  const record = {
    peerIdBytes: new Uint8Array(),
    wsUrl: '',
    apiUrl: '',
    turnHost: '',
    region: '',
    version: '',
    maxParticipants: 0,
    maxRooms: 0,
    advertisedAt: 0,
    ttlSec: 0,
    sig: new Uint8Array(),
  };
  let signature: { start: number; end: number } | undefined;
  const reader = new Reader(bytes);
  const text = () => new TextDecoder().decode(reader.bytes());
  try {
    while (!reader.eof) {
      const start = reader.position;
      const { field, type } = reader.tag();
      if (field === 1) record.peerIdBytes = Uint8Array.from(reader.bytes());
      else if (field === 2) record.wsUrl = text();
      else if (field === 3) record.apiUrl = text();
      else if (field === 4) record.turnHost = text();
      else if (field === 5) record.region = text();
      else if (field === 6) record.version = text();
      else if (field === 7) record.maxParticipants = reader.uint();
      else if (field === 8) record.maxRooms = reader.uint();
      else if (field === 9) record.advertisedAt = reader.int64();
      else if (field === 10) record.ttlSec = reader.int64();
      else if (field === SIGNATURE) {
        record.sig = Uint8Array.from(reader.bytes());
        signature = { start, end: reader.position };
      } else reader.skip(type);
    }
  } catch (error) {
    const head = bytesToHex(bytes.subarray(0, 64));
    const about = `(共 ${bytes.length}B,前 64B=${head})`;
    throw new SfuRecordError('decode', `SfuRecord 解码失败:${messageOf(error)}${about}`);
  }
  if (!signature) throw new SfuRecordError('decode', 'SfuRecord 缺 sig 字段(field 11)');

  const signedBytes = concatBytes(
    utf8ToBytes(SIGN_TAG),
    bytes.subarray(0, signature.start),
    bytes.subarray(signature.end),
  );
  return { ...record, signedBytes };
}

/**
 * Checks the record in which a media server describes itself. Throws an `SfuRecordError` if it is
 * damaged, forged or out of date.
 */
export function verifySfuRecord({ peerId, record }: ReportedSfu, now = serverTimeNow()) {
  const { peerIdBytes, sig, signedBytes, wsUrl, apiUrl, advertisedAt, ...rest } =
    decodeSfuRecord(record);
  const key = keyOf(peerId);
  const reported = base58Decode(peerId);
  if (!equals(peerIdBytes, reported)) {
    const ids = `record=${bytesToHex(peerIdBytes)} / 返回=${bytesToHex(reported)}(${peerId})`;
    throw new SfuRecordError('peer_id_mismatch', `record.peer_id 与返回的 peer_id 不一致:${ids}`);
  }
  if (!verifyPayloadSig(bytesToHex(key), signedBytes, sig)) {
    throw new SfuRecordError(
      'sig',
      `${peerId} 的自证签名验不过(被签字节 ${signedBytes.length}B)。记录可能被篡改,或节点的编码口径已变。`,
    );
  }
  // Its other answers could make this server the best of all, and then every call would fail.
  if (!isMeetingApi(apiUrl)) {
    throw new SfuRecordError('address', `${peerId} takes no meetings at ${apiUrl}`);
  }
  const deviationMs = now - advertisedAt;
  if (Math.abs(deviationMs) > FRESHNESS_WINDOW_MS) {
    const seconds = Math.round(deviationMs / 1000);
    const times = `now=${now} advertisedAt=${advertisedAt}`;
    throw new SfuRecordError(
      'stale',
      `${peerId} 的记录偏离 ${seconds}s,超出 ±${FRESHNESS_WINDOW_MS / 1000}s 窗口(${times})。也可能是本机时钟不准,而非节点过期。`,
    );
  }
  const told = Object.entries(rest).filter(([, value]) => value);
  const known: SfuCandidate = {
    ...Object.fromEntries(told),
    peerId,
    wsUrl: normalizeWsUrl(wsUrl),
    apiUrl,
    advertisedAt,
  };
  return known;
}

/** Checks several records. Bad ones are returned in `rejected` and don't affect the others. */
export function verifySfuRecords(reported: readonly ReportedSfu[], now?: number) {
  const candidates: SfuCandidate[] = [];
  const rejected: RejectedSfu[] = [];
  for (const sfu of reported) {
    try {
      candidates.push(verifySfuRecord(sfu, now));
    } catch (error) {
      const { peerId } = sfu;
      const reason = error instanceof SfuRecordError ? error.reason : 'decode';
      const message = messageOf(error);
      console.warn(`[sfu-discovery] 丢弃候选 ${peerId}(${reason}):${message}`);
      rejected.push({ peerId, reason, message });
    }
  }
  if (reported.length > 0 && candidates.length === 0) {
    console.warn(
      `[sfu-discovery] ${reported.length} 个候选全部验签失败 —— 若原因清一色是 sig,优先怀疑被签字节口径`,
    );
  }
  return { candidates, rejected };
}

function keyOf(peerId: string): Uint8Array {
  try {
    return peerIdToEd25519Pub(peerId);
  } catch (error) {
    const message = error instanceof PeerIdError ? error.message : String(error);
    throw new SfuRecordError('peer_id_undecodable', `${peerId}: ${message}`);
  }
}
