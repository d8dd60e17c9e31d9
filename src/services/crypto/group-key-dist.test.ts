import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { describe, expect, test } from 'vitest';
import { generateAccountIk, generateSignerKey, signGrant, signPayload } from './account-keys';
import { type GroupKeyDist, openGroupKeyDist, sealGroupKeyDist } from './group-key-dist';
import { generateGroupKey } from './group-keys';
import { randomBytes, x25519KeyPair } from './primitives';
import { initRatchet, ratchetEncrypt } from './ratchet';

const DID = 'did:zq:00112233445566778899aabbccddeeff';
const account = generateAccountIk();
const accountPub = bytesToHex(account.publicKey);
const signer = generateSignerKey();
const grant = signGrant(account, bytesToHex(signer.publicKey), DID);
const dist: GroupKeyDist = {
  groupId: 'g',
  keyEpoch: 3,
  groupKey: generateGroupKey(),
  issuedBy: DID,
};

function connect() {
  const sk = randomBytes(32);
  const selfDh = x25519KeyPair();
  return {
    owner: initRatchet({ role: 'initiator', sk, peerDhPub: selfDh.publicKey }),
    member: initRatchet({ role: 'responder', sk, selfDh }),
  };
}

const toBytes = (record: unknown) => utf8ToBytes(JSON.stringify(record) ?? '');

/** Signs any payload correctly, even an invalid one. */
function signed(payload: unknown) {
  const bytes = toBytes(payload);
  const sigOwner = signPayload(signer, concatBytes(utf8ToBytes('groupkeydist:v1:'), bytes));
  return { payload: bytesToHex(bytes), sigOwner: bytesToHex(sigOwner), grant };
}

test('brings a group key to a member', () => {
  const { owner, member } = connect();
  for (const keyEpoch of [3, 4]) {
    const { header, ct } = sealGroupKeyDist(owner, { ...dist, keyEpoch }, signer, grant);
    expect(openGroupKeyDist(member, header, ct, accountPub)).toEqual({
      ...dist,
      keyEpoch,
      ownerAccountIkPub: accountPub,
    });
  }
  expect(() =>
    sealGroupKeyDist(owner, { ...dist, groupKey: new Uint8Array(31) }, signer, grant),
  ).toThrow('groupKey 必须为 32 字节。');
});

describe('refuses', () => {
  const payload = { ...dist, groupKey: bytesToHex(dist.groupKey) };
  const good = signed(payload);

  test.each([
    ['no record', null, 'GroupKeyDist 缺少 payload / sigOwner。'],
    ['no grant', { ...good, grant: { did: DID } }, 'GroupKeyDist 的 grant 结构非法。'],
    [
      'a grant of another account',
      { ...good, grant: signGrant(generateAccountIk(), grant.signerPub, DID) },
      'Grant 未链回群主 account-IK。',
    ],
    ['no hex', { ...good, payload: 'x' }, /^payload \/ sigOwner 非法 hex：./],
    ['a changed payload', { ...good, payload: `${good.payload}20` }, 'sig_owner 校验失败。'],
    ['a payload that is no JSON', { ...good, ...signed(undefined) }, /payload 反序列化失败：./],
    ['a missing field', signed({ ...payload, groupId: 1 }), /字段缺失或类型错/],
    ['a broken epoch', signed({ ...payload, keyEpoch: 0.5 }), 'key_epoch 必须为非负整数。'],
    ['a key without hex', signed({ ...payload, groupKey: 'xy' }), /^groupKey 非法 hex：./],
    ['a short key', signed({ ...payload, groupKey: '00' }), 'groupKey 长度非 32 字节。'],
    [
      "somebody else's name",
      signed({ ...payload, issuedBy: DID.toUpperCase() }),
      'issuedBy 与 grant.did 不一致。',
    ],
  ])('%s', (_, record, message) => {
    const { owner, member } = connect();
    const { header, ct } = ratchetEncrypt(owner, toBytes(record));
    expect(() => openGroupKeyDist(member, header, ct, accountPub)).toThrow(
      expect.objectContaining({
        code: 'GROUP_KEY_DIST_INVALID',
        message: expect.stringMatching(message),
      }),
    );
  });
});
