import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { type Grant, signPayload, verifyGrant, verifyPayloadSig } from './account-keys';
import { failingAs } from './checks';
import { CryptoError } from './errors';
import { parseGrant, parseJson, pickTexts } from './json-records';
import type { KeyPair } from './primitives';
import {
  type RatchetHeader,
  type RatchetMessage,
  type RatchetSession,
  ratchetDecrypt,
  ratchetEncrypt,
} from './ratchet';

const GROUP_KEY_LENGTH = 32;
const SIGNATURE_TAG = utf8ToBytes('groupkeydist:v1:');

/** A group key that is sent to a member. */
export interface GroupKeyDist {
  groupId: string;
  keyEpoch: number;
  groupKey: Uint8Array;
  /** The DID of the group's owner. */
  issuedBy: string;
}

export function sealGroupKeyDist(
  session: RatchetSession,
  { groupId, keyEpoch, groupKey, issuedBy }: GroupKeyDist,
  ownerSigner: KeyPair,
  { signerPub, did, sigAcctIK }: Grant,
): RatchetMessage {
  if (groupKey.length !== GROUP_KEY_LENGTH) {
    throw new CryptoError('INVALID_INPUT', 'groupKey 必须为 32 字节。');
  }
  const payload = toJsonBytes({ groupId, keyEpoch, groupKey: bytesToHex(groupKey), issuedBy });
  const signature = signPayload(ownerSigner, signedBytes(payload));
  return ratchetEncrypt(
    session,
    toJsonBytes({
      payload: bytesToHex(payload),
      sigOwner: bytesToHex(signature),
      grant: { signerPub, did, sigAcctIK },
    }),
  );
}

export function openGroupKeyDist(
  session: RatchetSession,
  header: RatchetHeader,
  ct: Uint8Array,
  ownerAccountIkPub: string,
): GroupKeyDist & { ownerAccountIkPub: string } {
  const plaintext = ratchetDecrypt(session, header, ct);
  const record = orInvalid('GroupKeyDist 反序列化失败：', () => parseJson(plaintext));
  const signed = pickTexts(record, ['payload', 'sigOwner']);
  if (!signed) throw invalid('GroupKeyDist 缺少 payload / sigOwner。');
  const grant = parseGrant((record as { grant?: unknown }).grant);
  if (!grant) throw invalid('GroupKeyDist 的 grant 结构非法。');
  if (!verifyGrant(grant, ownerAccountIkPub)) throw invalid('Grant 未链回群主 account-IK。');

  const [payload, signature] = orInvalid('payload / sigOwner 非法 hex：', () => [
    hexToBytes(signed.payload),
    hexToBytes(signed.sigOwner),
  ]);
  if (!verifyPayloadSig(grant.signerPub, signedBytes(payload), signature)) {
    throw invalid('sig_owner 校验失败。');
  }

  const dist = parsePayload(payload);
  if (dist.issuedBy !== grant.did) throw invalid('issuedBy 与 grant.did 不一致。');
  return { ...dist, ownerAccountIkPub };
}

function parsePayload(payload: Uint8Array): GroupKeyDist {
  const record = orInvalid('GroupKeyDist payload 反序列化失败：', () => parseJson(payload));
  const texts = pickTexts(record, ['groupId', 'groupKey', 'issuedBy']);
  const { keyEpoch } = (record ?? {}) as { keyEpoch?: unknown };
  if (!texts || typeof keyEpoch !== 'number') {
    throw invalid('GroupKeyDist payload 字段缺失或类型错。');
  }
  if (!Number.isInteger(keyEpoch) || keyEpoch < 0) throw invalid('key_epoch 必须为非负整数。');

  const groupKey = orInvalid('groupKey 非法 hex：', () => hexToBytes(texts.groupKey));
  if (groupKey.length !== GROUP_KEY_LENGTH) throw invalid('groupKey 长度非 32 字节。');
  return { groupId: texts.groupId, keyEpoch, groupKey, issuedBy: texts.issuedBy };
}

const toJsonBytes = (record: object): Uint8Array => utf8ToBytes(JSON.stringify(record));

const signedBytes = (payload: Uint8Array): Uint8Array => concatBytes(SIGNATURE_TAG, payload);

const invalid = (message: string) => new CryptoError('GROUP_KEY_DIST_INVALID', message);

const orInvalid = <T>(message: string, step: () => T): T =>
  failingAs('GROUP_KEY_DIST_INVALID', message, step);
