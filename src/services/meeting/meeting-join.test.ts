import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, expect, test } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { primitives } from '@/platform/primitives';
import { Join, JoinMode, MeetingKind } from '@/services/wire/gen/signal-v1-meeting';
import { settingsFor } from '../../../localnet/settings';
import {
  createMeetingJoinSigner,
  meetingChannelUrl,
  meetingJoinBytes,
  meetingJoinHeaderValue,
} from './meeting-join';

const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
const ANN = `did:zq:${'1'.repeat(32)}`;
const BEN = `did:zq:${'2'.repeat(32)}`;
const id = (byte: number) => new Uint8Array(16).fill(byte);

const ATTENDING = Join.fromPartial({
  meetingId: MEETING,
  did: ANN,
  deviceId: id(0x22),
  mode: JoinMode.JOIN_MODE_ATTEND,
  createId: id(0),
  nonce: id(0x33),
  ts: 1_700_000_000_000n,
  clientVersion: '0.6.1',
});
const CALLING: Join = {
  ...ATTENDING,
  mode: JoinMode.JOIN_MODE_CREATE,
  kind: MeetingKind.MEETING_KIND_ONE_TO_ONE,
  calleeDid: BEN,
  createId: id(0x44),
};
const MEETING_UP: Join = { ...CALLING, kind: MeetingKind.MEETING_KIND_GROUP, calleeDid: '' };

test.each<[string, Join, number, string]>([
  ['attends', ATTENDING, 158, '8abb29c4d9ef26d9a28664b7947fab7b1f64f3e57268ebbceb93b46d35c02bcc'],
  ['calls', CALLING, 197, '7cd50d7733110b6eb87aa33536a6bee6ee7fd05037adbc3f54a65d11a395a170'],
])('who %s signs the bytes that every server knows', (_, join, length, hash) => {
  const bytes = meetingJoinBytes(join);
  expect(bytes).toHaveLength(length);
  expect(bytesToHex(sha256(bytes))).toBe(hash);
});

test('signs, and brings the grant along in a header that any server takes', async () => {
  const secretKey = Uint8Array.from({ length: 32 }, (_, byte) => byte);
  const { publicKey } = primitives.ed25519.keyPairFromSeed(secretKey);
  const grant = { signerPub: bytesToHex(publicKey), did: ANN, sigAcctIK: '55'.repeat(64) };
  const sign = createMeetingJoinSigner({ secretKey, publicKey }, grant);

  const join = await sign(ATTENDING);
  expect(bytesToHex(join.sigSigner)).toBe(
    '3e4a83f6c28a1ff16b6daad5f30467497df40e688a6a0c4ae6880398a0c14cdded2ccef1e2f68030edae8fe842279154dccb25a946f7b4d802b4701775cd0108',
  );
  const header = meetingJoinHeaderValue(join);
  expect(header).toMatch(/^[\w-]+$/);
  expect(Join.decode(Buffer.from(header, 'base64url'))).toMatchObject({
    did: ANN,
    grant: { did: Buffer.from('11'.repeat(16), 'hex') },
  });
  await expect(sign({ ...ATTENDING, did: BEN })).rejects.toThrow('Grant DID mismatch');
});

test.each<[string, Join]>([
  ['a callee who is the caller', { ...CALLING, calleeDid: ANN }],
  ['a callee of a group meeting', { ...MEETING_UP, calleeDid: BEN }],
  ['a new meeting without an id', { ...MEETING_UP, createId: id(0) }],
  ['a create id for a meeting that exists', { ...ATTENDING, createId: id(1) }],
  ['no create id at all', { ...ATTENDING, createId: new Uint8Array() }],
  ['no mode', { ...ATTENDING, mode: JoinMode.JOIN_MODE_UNSPECIFIED }],
  ['a DID in capitals', { ...ATTENDING, did: `did:zq:${'A'.repeat(32)}` }],
  ['no time', { ...ATTENDING, ts: 0n }],
  ['a version that is too long', { ...ATTENDING, clientVersion: 'é'.repeat(33) }],
  ['half a character', { ...ATTENDING, clientVersion: '\ud800' }],
])('refuses to sign %s', (_, join) => {
  expect(() => meetingJoinBytes(join)).toThrow('invalid signed fields');
  expect(meetingJoinBytes(MEETING_UP)).toHaveLength(158);
});

afterEach(() => configureBuild(settingsFor('http://127.0.0.1:9', '/ip4/127.0.0.1/tcp/9')));

test.each<[string, string | null, string | null]>([
  ['https://sfu.example:8443/sfu/v1/', 'wss://sfu.example:8443', 'wss://sfu.example:8443'],
  ['https://sfu.example/sfu/v1', 'wss://sfu.example', 'wss://sfu.example'],
  ['http://127.0.0.1:9000/sfu/v1', null, 'ws://127.0.0.1:9000'],
  ['http://sfu.example/sfu/v1', null, null],
  ['http://127.0.0.1.example/sfu/v1', null, null],
  ['https://sfu.example/sfu/v1//', null, null],
  ['https://sfu.example/sfu/v2', null, null],
  ['https://sfu.example/sfu/v1?a', null, null],
  ['https://me@sfu.example/sfu/v1', null, null],
])('the channel of %s is at %s, on a local network at %s', (apiUrl, origin, localOrigin) => {
  const found = () => {
    try {
      return meetingChannelUrl(apiUrl, MEETING);
    } catch {
      return null;
    }
  };
  expect(found()).toBe(localOrigin && `${localOrigin}/sfu/v1/meeting/${MEETING}`);
  configureBuild({ LOCAL_NETWORK: false });
  expect(found()).toBe(origin && `${origin}/sfu/v1/meeting/${MEETING}`);
});
