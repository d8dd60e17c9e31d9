import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { canonicalDid } from '@/lib/did';
import { generateSignerKey, verifyPayloadSig } from '@/services/crypto/account-keys';
import { settingsFor } from '../../../localnet/settings';
import {
  createRoomTokenCache,
  createTokenSigner,
  exchangeToken,
  roomTokenFromMeetingTicket,
  tokenSignedBytes,
} from './room-token';

const NOW = 1_700_000_000_000;
const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
const ANN = canonicalDid('1a'.repeat(16));
const [A, B, C] = ['a', 'b', 'c'].map((peerId) => ({ peerId, apiUrl: `https://${peerId}` })) as [
  Sfu,
  Sfu,
  Sfu,
];
type Sfu = { peerId: string; apiUrl: string };

const key = generateSignerKey();
const signer = createTokenSigner({
  signerSk: bytesToHex(key.secretKey),
  signerPub: bytesToHex(key.publicKey),
  grant: { signerPub: bytesToHex(key.publicKey), did: ANN, sigAcctIK: '22'.repeat(64) },
});

const jwtOf = (claims: object) =>
  `e30.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.c2ln`;
const video = { room: MEETING, roomJoin: true };
const claims = { identity: ANN, exp: NOW / 1000 + 60, video };

const refusal = (code: string) => Response.json({ error: { code } }, { status: 400 });
const grantOf = (changes: object = {}, { expiresIn = 60_000 } = {}) =>
  Response.json({
    jwt: jwtOf({ ...claims, ...changes }),
    ws_url: 'wss://a/rtc',
    identity: ANN,
    expires_at: NOW + expiresIn,
  });

/** Answers requests by the name of the server in their address. */
function serve(answers: Record<string, () => Response>) {
  const asked: { host: string; body: Record<string, string> }[] = [];
  vi.stubGlobal('fetch', async (url: string, { body }: { body: string }) => {
    const { host } = new URL(url);
    asked.push({ host, body: JSON.parse(body) });
    return answers[host]?.() ?? refusal('ERR_TIMEOUT');
  });
  return asked;
}

beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('signs for the room, and gets its token', async () => {
  const asked = serve({ a: () => grantOf() });
  const token = await exchangeToken([A], MEETING, ANN, signer);
  expect(token).toMatchObject({ identity: ANN, peerId: 'a', wsUrl: 'wss://a', meetingId: MEETING });

  const body = asked[0]?.body ?? {};
  const nonce = Buffer.from(body.nonce ?? '', 'base64');
  const signed = tokenSignedBytes({ meetingId: MEETING, did: ANN, nonce, ts: NOW });
  expect(signed).toHaveLength(104);
  const signature = Buffer.from(body.sig_signer ?? '', 'base64');
  expect(verifyPayloadSig(bytesToHex(key.publicKey), signed, signature)).toBe(true);
  expect(body.grant).toMatchObject({
    did: Buffer.from(hexToBytes('1a'.repeat(16))).toString('base64'),
  });
});

test.each<[string, Record<string, () => Response>, string, string, string]>([
  [
    'a refusal that holds everywhere',
    { a: () => refusal('ERR_OVERLOADED'), b: () => refusal('ERR_NOT_ELIGIBLE') },
    'ERR_NOT_ELIGIBLE',
    'ab',
    'a',
  ],
  ['the last server', { b: () => refusal('ERR_RATE_LIMITED') }, 'ERR_TIMEOUT', 'abc', 'abc'],
  ['a token for another', { a: () => grantOf({ identity: 'x' }) }, 'ERR_TOKEN_MISMATCH', 'a', 'a'],
  ['a token for another room', { a: () => grantOf({ video: {} }) }, 'ERR_TOKEN_MISMATCH', 'a', 'a'],
])('asks until %s', async (_, answers, code, askedHosts, failedHosts) => {
  const asked = serve(answers);
  const failed: string[] = [];
  const onCandidateFailed = (peerId: string) => failed.push(peerId);
  const exchange = exchangeToken([A, B, C, A], MEETING, ANN, signer, { onCandidateFailed });
  await expect(exchange).rejects.toMatchObject({ code });
  expect(asked.map(({ host }) => host).join('')).toBe(askedHosts);
  expect(failed.join('')).toBe(failedHosts);
});

test('sends nothing for what is no meeting', async () => {
  const asked = serve({});
  for (const id of [MEETING.slice(1), `${MEETING}a`, MEETING.replace('_', '+')]) {
    await expect(exchangeToken([A], id, ANN, signer)).rejects.toMatchObject({
      code: 'ERR_BAD_REQUEST',
    });
  }
  expect(asked).toEqual([]);
});

test('a token is shared and kept until 15 seconds before its end', async () => {
  const asked = serve({ a: () => grantOf({}, { expiresIn: 15_002 }) });
  const cache = createRoomTokenCache();
  const get = () => cache.get([A], MEETING, ANN, signer);
  const [first, second] = await Promise.all([get(), get()]);
  expect(second).toBe(first);
  vi.setSystemTime(NOW + 1);
  expect(await get()).toBe(first);
  expect(asked).toHaveLength(1);
  vi.setSystemTime(NOW + 2);
  await get();
  cache.invalidate(MEETING, ANN);
  await get();
  expect(asked).toHaveLength(3);
});

test.each<[string, object, object, string | null]>([
  ['as it should be', {}, {}, null],
  ['without an identity but with a subject', {}, { identity: undefined, sub: ANN }, null],
  ['that is over', { expiresAtMs: BigInt(NOW) }, {}, 'meeting ticket expired'],
  ['that never ends', {}, { exp: undefined }, 'invalid grants or expiry'],
  ['with more rights', {}, { video: { ...video, roomAdmin: true } }, 'invalid grants or expiry'],
  ['for another room', {}, { video: { ...video, room: 'x' } }, '本会议'],
  ['for another person', { identity: 'x' }, {}, '不一致'],
  ['that anybody could overhear', { wsUrl: 'ws://a' }, {}, 'must be WSS'],
  ['for nowhere', { wsUrl: 'wss' }, {}, 'must be WSS'],
])('takes or refuses a ticket %s', (_, changes, otherClaims, failure) => {
  configureBuild({ LOCAL_NETWORK: false });
  const jwt = jwtOf({ ...claims, ...otherClaims });
  const expiresAtMs = BigInt(NOW + 1);
  const ticket = { jwt, wsUrl: 'wss://a/rtc', identity: ANN, expiresAtMs, ...changes };
  const expected = { now: NOW, identity: ANN, meetingId: MEETING, peerId: 'a' };
  const take = () => roomTokenFromMeetingTicket(ticket, expected);
  if (failure) expect(take).toThrow(failure);
  else expect(take()).toMatchObject({ wsUrl: 'wss://a', roomExisted: true, expiresAt: NOW + 1 });
  configureBuild(settingsFor('http://127.0.0.1:9', '/ip4/127.0.0.1/tcp/9'));
});
