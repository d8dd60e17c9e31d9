import { afterAll, beforeAll, expect, test } from 'vitest';
import { signPayload } from '@/services/crypto/account-keys';
import { parseAppVersion } from '@/services/update/app-version';
import { bytes as field, recordCodec, text, uint } from '@/services/wire/record-codec';
import { type LocalNetwork, startLocalNetwork } from '../network.ts';
import { base64, post, registerPhone, type TestPhone } from '../test-phone.ts';

let network: LocalNetwork;
let ann: TestPhone;
let ben: TestPhone;
let time = Date.now();

beforeAll(async () => {
  network = await startLocalNetwork({ now: () => time });
  ann = await registerPhone(network, 'ann@example.com');
  ben = await registerPhone(network, 'ben@example.com');
});
afterAll(() => network.stop());

const STALE = { error: { code: 'ERR_STALE_VERSION' } };
const peer = (n: number) => base64(new Uint8Array(16).fill(n));

test('lists come in pages, each entry once', async () => {
  const ownerDid = ann.did;
  for (const n of [3, 1, 2]) {
    await ann.ask('/v1/blocks/put', { entry: { ownerDid, blockedDid: peer(n) } });
  }
  const first = await ann.ask('/v1/blocks/list', { ownerDid, limit: 2 });
  const cursor = first.nextCursor ?? '';
  const second = await ann.ask('/v1/blocks/list', { ownerDid, limit: 2, cursor });
  const listed = [...first.entries, ...second.entries].map(({ blockedDid }) => blockedDid);
  expect(listed).toEqual([peer(1), peer(2), peer(3)]);
  expect(second).not.toHaveProperty('nextCursor');
});

test('a profile keeps its picture unless told otherwise, and never goes back', async () => {
  const { did } = ann;
  const put = async (profile: object, version: string) => {
    await ann.ask('/v1/profile/put', { profile: { did, nickname: 'Ann', version, ...profile } });
    return (await ben.ask('/v1/profile/get', { did })).profile;
  };
  expect(await put({ avatarUrl: 'media/a' }, '2')).toMatchObject({ avatarUrl: 'media/a' });
  expect(await put({ nickname: 'Anna' }, '2')).toMatchObject({
    nickname: 'Anna',
    avatarUrl: 'media/a',
  });
  expect(await put({ nickname: 'old' }, '1')).toMatchObject({ nickname: 'Anna' });
  expect(await put({ avatarUrl: '' }, '3')).toMatchObject({ avatarUrl: '' });
  expect(await ben.ask('/v1/profile/batch-get', { dids: [peer(9), did] })).toMatchObject({
    views: [
      { did: peer(9), found: false },
      { did, found: true },
    ],
  });
});

test('the app can read which version of it is the newest', async () => {
  const answer = await fetch(`${network.config.NAME_BASE_URL}/v1/app-version?platform=android`);
  const newest = parseAppVersion(await answer.json(), 'android');
  expect(newest).toMatchObject({ platform: 'android', build: 0 });
});

test('settings move on by version, and the same ones again change nothing', async () => {
  const ownerDid = ann.did;
  const put = (version: string, notifyOn = true) =>
    ann.ask('/v1/settings/put', {
      ownerDid,
      settings: { notifyOn, version, updatedAt: '1' },
    });
  expect(await put('1')).toEqual({ version: '1' });
  expect(await put('1')).toEqual({ version: '1' });
  expect(await put('1', false)).toMatchObject(STALE);
  expect(await put('2', false)).toEqual({ version: '2' });
  expect(await ann.ask('/v1/settings/get', { ownerDid })).toMatchObject({
    settings: { notifyOn: false },
  });
});

test('other devices learn which conversation preferences changed since', async () => {
  const ownerDid = ann.did;
  const put = (n: number, version: string, rest = {}) =>
    ann.ask('/v1/conv-prefs/put', {
      ownerDid,
      pref: {
        sessionAddr: base64(new Uint8Array(32).fill(n)),
        pinned: false,
        pinnedAt: '0',
        muted: false,
        muteUntil: '0',
        hidden: false,
        deleted: false,
        readWm: '0',
        version,
        updatedAt: '1',
        ...rest,
      },
    });
  const list = (sinceOwnerSeq: string, cursor = {}) =>
    ann.ask('/v1/conv-prefs/list', { ownerDid, sinceOwnerSeq, limit: 1, ...cursor });

  await put(1, '1', { encryptedGroupDescription: 'AQ==' });
  await put(2, '1');
  expect(await put(1, '1', { pinned: true })).toMatchObject(STALE);
  await put(1, '2', { pinned: true });
  await put(1, '2', { pinned: true });

  const first = await list('0');
  expect(first).toMatchObject({ prefs: [{ ownerSeq: '2' }], reachedEnd: false, maxOwnerSeq: '3' });
  expect(await list('0', { cursor: first.nextCursor })).toMatchObject({
    prefs: [{ ownerSeq: '3', pinned: true, encryptedGroupDescription: 'AQ==' }],
    reachedEnd: true,
  });
  expect(await list('3')).toMatchObject({ prefs: [], reachedEnd: true });
});

test('a name belongs to one identity, and stays with it for a while when given up', async () => {
  const change = recordCodec({ did: field(1), name: text(2), time: uint(3) });
  const names = async (phone: TestPhone, path: string, name: string) => {
    const did = new Uint8Array(Buffer.from(phone.did, 'base64'));
    const payload = change.encode({ did, name, time });
    const { signerPub, sigAcctIk } = phone.grant;
    const reply = await post(`${network.config.NAME_BASE_URL}/v1/username/${path}`, {
      payload: base64(payload),
      sig_signer: base64(signPayload(phone.signer, payload)),
      grant: { signer_pub: signerPub, did: phone.did, sig_acct_ik: sigAcctIk },
    });
    return reply.error?.code ?? 'ok';
  };
  const find = (path: string, body: object) => post(`${network.config.NAME_BASE_URL}${path}`, body);

  expect(await names(ann, 'claim', 'Ann')).toBe('ok');
  expect(await names(ben, 'claim', 'ann')).toBe('ERR_NAME_TAKEN');
  const card = { did: ann.didText, username: 'Ann' };
  expect(await find('/v1/resolve', { username: 'ann' })).toMatchObject(card);
  expect(await find('/v1/resolve', { did: ann.didText.slice(7).toUpperCase() })).toMatchObject(
    card,
  );
  expect(await find('/v1/search', { q: 'an' })).toMatchObject({ results: [card] });

  expect(await names(ann, 'rename', 'Anna')).toBe('ok');
  expect(await find('/v1/resolve', { username: 'ann' })).toHaveProperty('error');
  expect(await names(ben, 'claim', 'ann')).toBe('ERR_IN_COOLDOWN');
  time += 61_000;
  expect(await names(ben, 'claim', 'ann')).toBe('ok');
  expect(await names(ben, 'release', '')).toBe('ok');
  expect(await find('/v1/search', { q: 'an' })).toMatchObject({ results: [{ username: 'Anna' }] });
});
