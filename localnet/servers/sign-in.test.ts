import { createHash } from 'node:crypto';
import { secp256k1 } from '@noble/curves/secp256k1.js';
import { keccak_256 } from '@noble/hashes/sha3.js';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { signPayload } from '@/services/crypto/account-keys';
import { generateEphemeralKey } from '@/services/crypto/login-values';
import { openThresholdShare, thresholdEphSig } from '@/services/crypto/threshold';
import { accountSeedWallet, thresholdIndexOidc } from '@/services/identity/account-seed';
import { walletLoginMessage } from '@/services/identity/wallet-login-message';
import { type LocalNetwork, startLocalNetwork } from '../network.ts';
import { base64, post, registerPhone, signIn, typeAddress } from '../test-phone.ts';

let network: LocalNetwork;

beforeAll(async () => {
  network = await startLocalNetwork();
});
afterAll(() => network.stop());

const claimsOf = (idToken: string | null) =>
  JSON.parse(Buffer.from(idToken?.split('.')[1] ?? '', 'base64url').toString());

test('the same address and salt lead to the same identity', async () => {
  const [first, again, other] = [
    await signIn(network, 'ann@example.com', '7'),
    await signIn(network, 'Ann@example.com ', '7'),
    await signIn(network, 'ann@example.com', '8'),
  ];
  const { did, nonce } = first.public_signals;
  expect(again.public_signals).toMatchObject({ did });
  expect(other.public_signals.did).not.toBe(did);
  expect(claimsOf(first.jwt)).toMatchObject({ nonce, email: 'ann@example.com' });

  // The prover refuses forged tokens, and genuine ones that were issued for another sign-in.
  const request = {
    eph_pk: Buffer.from(again.key.publicKey).toString('hex'),
    max_epoch: 142,
    randomness: again.randomness,
    salt: '7',
    kind: 'google',
  };
  const prove = (jwt: string) =>
    post(`${network.config.PROVER_BASE_URL}/v0/prove`, { ...request, jwt });
  const refused = { error: { code: 'ERR_BAD_TOKEN' } };
  expect(await prove(again.jwt)).toHaveProperty('proof');
  expect(await prove(first.jwt)).toMatchObject(refused);
  expect(await prove(`${again.jwt.slice(0, -4)}AAAA`)).toMatchObject(refused);
});

test('a code is exchanged once, by whoever began the sign-in', async () => {
  const { GOOGLE_AUTHORIZE_URL, GOOGLE_TOKEN_URL } = network.config;
  const code = async () => {
    const page = new URL(GOOGLE_AUTHORIZE_URL);
    page.search = String(
      new URLSearchParams({
        client_id: 'local-android',
        audience: 'local-web',
        redirect_uri: 'quendaapp://sign-in',
        response_type: 'code',
        nonce: '5',
        state: 'mine',
        code_challenge: createHash('sha256').update('secret').digest('base64url'),
      }),
    );
    const back = await typeAddress(page, 'ann@example.com');
    expect(back.searchParams.get('state')).toBe('mine');
    return back.searchParams.get('code') ?? '';
  };
  const exchange = async (form: Record<string, string>) => {
    const body = new URLSearchParams(form);
    return (await fetch(GOOGLE_TOKEN_URL, { method: 'POST', body })).json();
  };
  const own = { code: await code(), code_verifier: 'secret' };
  const claims = { aud: 'local-web', azp: 'local-android', nonce: '5' };
  expect(claimsOf((await exchange(own)).id_token)).toMatchObject(claims);
  expect(await exchange(own)).toMatchObject({ error: { code: 'invalid_grant' } });
  const stolen = { code: await code(), code_verifier: 'guess' };
  expect(await exchange(stolen)).toMatchObject({ error: { code: 'invalid_grant' } });
});

test('Apple leads back to the app over its callback', async () => {
  const { APPLE_WEB_LOGIN, APPLE_WEB_RETURN_URL } = network.config;
  const page = new URL(APPLE_WEB_LOGIN?.authorizeUrl ?? '');
  page.search = String(
    new URLSearchParams({
      client_id: APPLE_WEB_LOGIN?.servicesId ?? '',
      redirect_uri: APPLE_WEB_LOGIN?.redirectUri ?? '',
      response_type: 'code id_token',
      response_mode: 'form_post',
      state: 'a b&c',
      nonce: '6',
    }),
  );
  expect(await (await fetch(page)).text()).toContain('Sign in with Apple');
  const callback = await typeAddress(page, 'ann@example.com');
  const answer = await fetch(callback, { redirect: 'manual' });
  const back = new URL(answer.headers.get('location') ?? '');
  expect(back.href.startsWith(`${APPLE_WEB_RETURN_URL}?`)).toBe(true);
  expect(back.searchParams.get('state')).toBe('a b&c');
  const claims = claimsOf(back.searchParams.get('id_token'));
  expect(claims).toMatchObject({ aud: APPLE_WEB_LOGIN?.servicesId, nonce: '6' });
});

test('a wallet leads to its identity by its signature', async () => {
  const wallet = new Uint8Array(32).fill(7);
  const address = keccak_256(secp256k1.getPublicKey(wallet, false).subarray(1)).subarray(12);
  const key = generateEphemeralKey();
  const text = walletLoginMessage(key.publicKey, 142);
  const digest = keccak_256(Buffer.from(`\x19Ethereum Signed Message:\n${text.length}${text}`));
  const signed = secp256k1.sign(digest, wallet, { prehash: false, format: 'recovered' });
  const signature = Buffer.from([...signed.subarray(1), (signed[0] ?? 0) + 27]).toString('hex');
  const { public_signals } = await post<{ public_signals: { account_seed: string } }>(
    `${network.config.PROVER_BASE_URL}/v0/prove-wallet`,
    {
      signature,
      eph_pk: Buffer.from(key.publicKey).toString('hex'),
      max_epoch: 142,
      randomness: '1',
      salt: '9',
      kind: 'wallet',
    },
  );
  const seed = accountSeedWallet(Buffer.from(address).toString('hex'), 9n);
  expect(public_signals.account_seed).toBe(String(seed));
});

test('who signs in again gets backup and shares, and nobody else', async () => {
  const { key, randomness, jwt } = await signIn(network, 'ann@example.com');
  const { sub, aud, iss } = claimsOf(jwt);
  const index = thresholdIndexOidc('google', sub, aud, iss);
  const random = Buffer.from(BigInt(randomness).toString(16).padStart(32, '0'), 'hex');
  const gate = {
    id_token: jwt,
    eph_pk: base64(key.publicKey),
    max_epoch: 142,
    randomness: base64(random),
    sig_eph: base64(thresholdEphSig(key, index)),
  };
  const [first, second] = network.config.THRESHOLD_NODES.map(({ baseUrl }) => baseUrl);
  const share = Uint8Array.from({ length: 33 }, (_, place) => place + 1);
  const meta = { k: 2, n: 3, share_index: 1, version: 'v2' };
  const oidc = { oidc: gate };
  expect(await post(`${first}/v2/backup`, { ...oidc, share: base64(share), meta })).toEqual({});
  expect(await post(`${second}/v2/recover`, oidc)).toEqual({});
  const { enc_share } = await post<{ enc_share: string }>(`${first}/v2/recover`, oidc);
  const opened = openThresholdShare(new Uint8Array(Buffer.from(enc_share, 'base64')), key);
  expect(opened).toEqual({ x: 1, y: share.slice(1) });

  const store = (path: string, body = {}) =>
    post(`${network.config.STORE_SWARM0_URL}${path}`, {
      index: base64(index),
      gating: {
        oidc: {
          idToken: jwt,
          ephPk: gate.eph_pk,
          maxEpoch: 142,
          randomness: gate.randomness,
          sigEph: gate.sig_eph,
        },
      },
      ...body,
    });
  const blobs = { encBlob: base64(new Uint8Array(72)), encSalt: 'AQ==' };
  expect(await store('/v1/backup/put', { blobs })).toEqual({});
  expect(await store('/v1/backup/get')).toEqual({ found: true, blobs });
  expect(await store('/v1/backup/get', { index: base64(new Uint8Array(32)) })).toMatchObject({
    error: { code: 'ERR_GATE_INVALID' },
  });
  expect(await store('/v1/backup/delete')).toEqual({ deleted: true });
  expect(await store('/v1/backup/get')).toEqual({ found: false });
});

test('files lie under the hash of their bytes', async () => {
  const { did, grant, signer } = await registerPhone(network, 'ann@example.com');
  const file = Buffer.alloc(3_000_000, 1);
  const presign = async (method: 'put' | 'get', key: string) => {
    const text = new TextEncoder().encode(`presign:v1:${method}:${key}`);
    const { url } = await post<{ url: string }>(
      `${network.config.NAME_BASE_URL}/v1/media/presign`,
      {
        key,
        method,
        sig_signer: base64(signPayload(signer, text)),
        grant: { signer_pub: grant.signerPub, did, sig_acct_ik: grant.sigAcctIk },
      },
    );
    return url;
  };
  const key = `media/${createHash('sha256').update(file).digest('hex')}`;
  const put = async (url: string) => (await fetch(url, { method: 'PUT', body: file })).status;
  expect((await fetch(await presign('get', key))).status).toBe(404);
  expect(await put(await presign('get', key))).toBe(403);
  expect(await put(await presign('put', `media/${'0'.repeat(64)}`))).toBe(400);
  expect(await put(await presign('put', key))).toBe(200);
  expect(await put(await presign('put', key))).toBe(200);
  const kept = await fetch(await presign('get', key));
  expect(kept.headers.get('content-length')).toBe(String(file.length));
  expect(Buffer.from(await kept.arrayBuffer()).equals(file)).toBe(true);
});
