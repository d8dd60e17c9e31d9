import { hexToBytes } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { ed25519Verify } from '@/services/crypto/primitives';
import { aDeviceSession, BODY, DID } from '@/services/e2ee/device-session-fixture';
import { ServiceError } from '@/services/http/service-error';
import { b64ToBytes, bytesToHex, hexToB64 } from '@/services/store/bytes';
import { createNameGateway } from './name-gateway';

function setUp(answer: unknown = {}) {
  const session = aDeviceSession();
  const post = vi.fn(async (_path: string, _body: object, _timeoutMs?: number) => {
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const loadDeviceSession = vi.fn(async (): Promise<typeof session | null> => session);
  const names = createNameGateway({ post, serverTimeNow: () => 300, loadDeviceSession });
  return { names, post, session, loadDeviceSession };
}

test('a name is asked for with signed bytes, also an empty one', async () => {
  const { names, post, session } = setUp();
  expect(await names.claimUsername(DID, 'Ann')).toEqual({ ok: true });
  expect(await names.releaseUsername(DID, 4000)).toEqual({ ok: true });

  const [[claim, claimed], [release, released, timeoutMs]] = post.mock.calls as unknown as [
    [string, Record<string, string>],
    [string, Record<string, string>, number],
  ];
  expect([claim, release, timeoutMs]).toEqual(['/v1/username/claim', '/v1/username/release', 4000]);
  const payload = b64ToBytes(claimed.payload ?? '');
  expect(bytesToHex(payload)).toBe(`0a10${BODY}1203416e6e18ac02`);
  expect(bytesToHex(b64ToBytes(released.payload ?? ''))).toBe(`0a10${BODY}120018ac02`);
  const signature = b64ToBytes(claimed.sig_signer ?? '');
  expect(ed25519Verify(signature, payload, hexToBytes(session.signerPub))).toBe(true);
  expect(claimed.grant).toEqual({
    signer_pub: hexToB64(session.signerPub),
    did: hexToB64(BODY),
    sig_acct_ik: hexToB64(session.grant.sigAcctIK),
  });
});

test.each([
  ['taken', new ServiceError('ERR_BAD_REQUEST', '', 409), 'conflict'],
  ['given up just now', new ServiceError('ERR_IN_COOLDOWN', '', 409), 'cooldown'],
  ['asked for too often', new ServiceError('ERR_RATE_LIMITED', '', 429), 'network'],
  ['asked for without a connection', new ServiceError('ERR_NETWORK', ''), 'network'],
])('a name that is %s', async (_, failure, reason) => {
  expect(await setUp(failure).names.renameUsername(DID, 'ann')).toEqual({ ok: false, reason });
});

test('a name is only for who typed it, not for another identity that has come to the front', async () => {
  const { names, post, session, loadDeviceSession } = setUp();
  for (const inFront of [null, { ...session, did: canonicalDid('9'.repeat(32)) }]) {
    loadDeviceSession.mockResolvedValue(inFront);
    expect(await names.claimUsername(DID, 'ann')).toEqual({ ok: false, reason: 'network' });
  }
  expect(post).not.toHaveBeenCalled();
});

test.each([
  ['a name as people type it', ' @Ann ', { username: 'ann' }],
  ['a DID', ` ${DID} `, { did: DID }],
  ['the body of a DID', BODY.toUpperCase(), { did: BODY.toUpperCase() }],
])('resolves %s', async (_, typed, body) => {
  const { names, post } = setUp({ did: DID, username: 'Annie', nickname: 7, avatar_url: '' });
  expect(await names.resolveIdentity(typed)).toEqual({ did: DID, username: 'Annie' });
  expect(post).toHaveBeenCalledExactlyOnceWith('/v1/resolve', body);
});

test.each([
  [
    'cards',
    { results: [{ did: DID, avatar_url: 'builtin:a' }, null] },
    [{ did: DID, avatarRef: 'builtin:a' }],
  ],
  ['nothing', undefined, []],
])('a search that is answered with %s', async (_, answer, found) => {
  const { names } = setUp(answer);
  expect(await names.searchIdentity(' Ann')).toEqual(found);
  expect(await names.resolveIdentity('ann')).toBeNull();
});

test('a search tells when nobody could be asked, while an unknown name is merely unknown', async () => {
  const { names } = setUp(new ServiceError('ERR_NETWORK', ''));
  await expect(names.searchIdentity('Ann')).rejects.toThrow();
  expect(await names.resolveIdentity('ann')).toBeNull();
  const refused = setUp(new ServiceError('ERR_NOT_FOUND', '', 404));
  expect(await refused.names.searchIdentity('Ann')).toEqual([]);
});
