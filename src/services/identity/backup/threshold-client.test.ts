import { beforeEach, expect, test, vi } from 'vitest';
import { primitives } from '@/platform/primitives';
import { type ShamirShare, sealToBox, shamirSplit } from '@/services/crypto';
import { toStoreWalletGating } from '@/services/identity/store-gating';
import { b64ToBytes, bytesToB64 } from '@/services/store/bytes';
import { buildWeb3Gate, postSharesWeb3, recoverSharesWeb3 } from './threshold-client';

const SECRET = new Uint8Array(32).fill(7);
const [one, two, three] = shamirSplit(SECRET, 2, 3) as [ShamirShare, ShamirShare, ShamirShare];
const signer = {
  address: new Uint8Array(20),
  signChallenge: async () => new Uint8Array(65).fill(28),
};
const nodes = [1, 2, 3, 4, 5].map((shareIndex) => ({
  baseUrl: `https://${shareIndex}.example`,
  shareIndex,
}));

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

/**
 * Fakes the nodes. Each answers with a share, with nothing, or with an error. Returns the list of
 * the requests that they get.
 */
function play(...shares: (ShamirShare | null | Error)[]) {
  const asked: { host: string; body: { share: string; meta: object; web3: { eph_pk: string } } }[] =
    [];
  vi.stubGlobal('fetch', async (url: string, { body }: { body: string }) => {
    const request = { host: new URL(url).hostname, body: JSON.parse(body) };
    asked.push(request);
    const share = shares[Number.parseInt(request.host, 10) - 1];
    if (share instanceof Error) throw share;
    if (!share) return Response.json({});
    const reader = primitives.ed25519.toX25519PublicKey(b64ToBytes(request.body.web3.eph_pk));
    const sealed = sealToBox(reader, Uint8Array.of(share.x, ...share.y));
    return Response.json({ enc_share: bytesToB64(sealed) });
  });
  return asked;
}

const recover = async () =>
  recoverSharesWeb3({ nodes, k: 2, ...(await buildWeb3Gate(signer, 'read')) });

test('two different shares are enough, whatever the other nodes do', async () => {
  const asked = play(new Error('away'), one, one, three, two);
  expect(await recover()).toEqual(SECRET);
  expect(asked.map(({ host }) => host)).toEqual([
    '1.example',
    '2.example',
    '3.example',
    '4.example',
  ]);
});

/** Lets one node never answer. Call this after `play`, which sets the answers of all nodes. */
function silence(host: string): void {
  const answer = globalThis.fetch;
  const never = ({ signal }: RequestInit): Promise<Response> =>
    new Promise((_, reject) => signal?.addEventListener('abort', reject));
  vi.stubGlobal('fetch', (url: string, init: RequestInit) =>
    url.includes(host) ? never(init) : answer(url, init),
  );
}

test('a node that never answers holds up the sign-in for a moment only', async () => {
  const asked = play(null, one, two);
  silence('1.example');
  const gate = await buildWeb3Gate(signer, 'read');
  vi.useFakeTimers();
  const secret = recoverSharesWeb3({ nodes, k: 2, ...gate });
  await vi.advanceTimersByTimeAsync(1500);
  expect(await secret).toEqual(SECRET);
  expect(asked.map(({ host }) => host)).toEqual(['2.example', '3.example']);
  vi.useRealTimers();
});

test('whoever has typed a wrong password waits three seconds for a node that is silent', async () => {
  play(one, two);
  silence('3.example');
  const gate = await buildWeb3Gate(signer, 'read');
  vi.useFakeTimers();
  const secret = recoverSharesWeb3({ nodes, k: 2, ...gate, fits: () => false });
  await vi.advanceTimersByTimeAsync(3000);
  expect(await secret).toEqual(SECRET);
  vi.useRealTimers();
});

test('too few shares are no secret', async () => {
  play(one, null, new Error('away'), null, one);
  await expect(recover()).rejects.toThrow('threshold recover: 仅取回 1/2 片互异分片');
});

test('every node gets its share, up to the first for which there is none', async () => {
  const asked = play();
  const { gate } = await buildWeb3Gate(signer, 'write');
  const posting = { nodes, shares: [one, two, three], meta: { k: 2, n: 3 }, gate };
  await expect(postSharesWeb3(posting)).rejects.toThrow('threshold backup: 缺 share_index=4的分片');
  expect(asked.map(({ body }) => [b64ToBytes(body.share)[0], body.meta])).toEqual(
    [1, 2, 3].map((x) => [x, { k: 2, n: 3, share_index: x, version: 'v2' }]),
  );
});

test.each([
  [28, 1],
  [1, 1],
])('a signature that ends in %i is sent with %i', async (last, sent) => {
  const signature = new Uint8Array(65).fill(last);
  const { gate } = await buildWeb3Gate({ ...signer, signChallenge: async () => signature }, 'read');
  expect(b64ToBytes(gate.sig_wallet)[64]).toBe(sent);
  expect(toStoreWalletGating(gate)).toMatchObject({ wallet: { maxEpoch: '100' } });
});
