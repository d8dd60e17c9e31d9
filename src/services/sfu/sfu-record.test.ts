import { expect, test, vi } from 'vitest';
import { generateSignerKey, signPayload } from '@/services/crypto/account-keys';
import { Writer } from '@/services/wire/wire-io';
import { base58Decode, base58Encode, peerIdToEd25519Pub } from './peer-id';
import { verifySfuRecord, verifySfuRecords } from './sfu-record';

const NOW = 1_700_000_000_000;
const utf8 = (text: string) => Buffer.from(text);

test('peer ids are read and written as everywhere', () => {
  // The public key that belongs to the seed 00 01 … 1f.
  const key = '03a107bff3ce10be1d70dd18e74bc09967e4d6309ba50d5f1ddc8664125531b8';
  const id = '12D3KooWA4Xop1JaT3MHxwYMkCepYsv4iPVopMXwCz5iHYdBfeSB';
  expect(Buffer.from(peerIdToEd25519Pub(id)).toString('hex')).toBe(key);
  expect(base58Encode(base58Decode(id))).toBe(id);
  expect(base58Encode(Uint8Array.of(0, 0, 1))).toBe('112');
  expect(base58Encode(new Uint8Array())).toBe('1');
});

const multihash = (...bytes: number[]) => base58Encode(Uint8Array.from(bytes));

test.each([
  ['', '为空'],
  ['12D3KooW0', '含非法字符 "0"'],
  [multihash(0x12, 1, 5), 'code=0x12'],
  [multihash(0, 0x80), '截断'],
  [multihash(0, 0x80, 0x80, 0x80, 0x80, 0x80, 0), '过长'],
  [multihash(0, 3, 8, 1), '声明 3,实际 2'],
  [multihash(0, 2, 8, 0), 'key_type=0'],
  [multihash(0, 5, 8, 1, 0x12, 1, 7), '长度 1,应为 32'],
])('a server called %j is unknown', (id, message) => {
  expect(() => peerIdToEd25519Pub(id)).toThrow(message);
});

function createServer() {
  const key = generateSignerKey();
  const id = Uint8Array.of(0x00, 0x24, 0x08, 0x01, 0x12, 0x20, ...key.publicKey);
  const describe = (advertisedAt = NOW, more = new Writer()) => {
    const first = new Writer().bytes(1, id).bytes(2, utf8('wss://sfu.example/rtc/'));
    const head = first.bytes(3, utf8('https://sfu.example/sfu/v1')).finish();
    const tail = Buffer.concat([new Writer().varint(9, advertisedAt).finish(), more.finish()]);
    const signed = Buffer.concat([utf8('quenda:sfu-record:v1'), head, tail]);
    // The signature field may be at any place in the record.
    return Buffer.concat([head, new Writer().bytes(11, signPayload(key, signed)).finish(), tail]);
  };
  return { peerId: base58Encode(id), describe };
}

test('a server that signed its record is a candidate, whatever else the record says', () => {
  const { peerId, describe } = createServer();
  const record = describe(NOW, new Writer().bytes(5, utf8('eu')).varint(8, 0).varint(99, 1));
  expect(verifySfuRecord({ peerId, record }, NOW)).toEqual({
    peerId,
    wsUrl: 'wss://sfu.example',
    apiUrl: 'https://sfu.example/sfu/v1',
    region: 'eu',
    advertisedAt: NOW,
  });
});

test('bad records are left out, and spoil no others', () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const [server, other] = [createServer(), createServer()];
  const { peerId } = server;
  const changed = server.describe();
  changed[changed.length - 1] = Number(changed.at(-1)) ^ 1;
  const { candidates, rejected } = verifySfuRecords(
    [
      { peerId, record: Buffer.of(0xff) },
      { peerId, record: server.describe().subarray(0, 20) },
      { peerId: multihash(0x12, 1, 5), record: server.describe() },
      { peerId, record: other.describe() },
      { peerId, record: changed },
      { peerId, record: server.describe(NOW, new Writer().bytes(3, utf8('https://sfu.example'))) },
      { peerId, record: server.describe(NOW - 600_001) },
      { peerId, record: server.describe(NOW + 600_001) },
      { peerId, record: server.describe(NOW - 600_000) },
    ],
    NOW,
  );
  expect(candidates).toHaveLength(1);
  expect(rejected.map(({ reason }) => reason)).toEqual([
    'decode',
    'decode',
    'peer_id_undecodable',
    'peer_id_mismatch',
    'sig',
    'address',
    'stale',
    'stale',
  ]);
});
