import { secp256k1 } from '@noble/curves/secp256k1.js';
import { keccak_256 } from '@noble/hashes/sha3.js';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { decodeJwtClaims } from '@/lib/jwt-payload';
import { bytesToB64, concatU8, toHex, utf8 } from '@/services/store/bytes';
import { type Phone, startPhone } from '../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../localnet/network';
import { thresholdIndexOidc } from './account-seed';
import { walletDid } from './credential';

const PASSWORD = 'correct horse';
const HINT = 'four words';
const HOUR_MS = 3_600_000;
const NEED_PASSWORD = { name: 'NeedPasswordError', message: '需要两步验证密码' };

let network: LocalNetwork;
let aheadMs = 0;

beforeAll(async () => {
  network = await startLocalNetwork({ now: () => Date.now() + aheadMs });
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterAll(() => network.stop());

async function reauth(phone: Phone, address: string) {
  const [material, jwt, oidcKind, iss] = await phone.signIn(address);
  return { kind: 'oidc' as const, material, jwt, oidcKind, iss };
}

/** Creates an identity on a new phone. */
async function register(address: string, password?: string) {
  const phone = await startPhone(network.config);
  const { did } = await phone.identity.registerWithZkProof(...(await phone.signIn(address)));
  if (password) {
    const change = { oldPassword: '', newPassword: password, hint: HINT };
    await phone.identity.rekeyBackup(await reauth(phone, address), did, change);
  }
  return { phone, did };
}

/** Signs in on another new phone. */
async function recover(address: string) {
  const phone = await startPhone(network.config);
  return phone.identity.recoverOidcSession(...(await phone.signIn(address)));
}

/**
 * Replaces a node's share of the backup's key with a wrong one, as after restoring an old copy of
 * the node's data. The first byte, the share's number, stays right.
 */
function spoilShare(node: string, idToken: string): void {
  const { sub = '', aud = '', iss = '' } = decodeJwtClaims(idToken);
  const index = bytesToB64(thresholdIndexOidc('google', sub, aud, iss));
  network.state.shares.set([node, index], bytesToB64(new Uint8Array(33).fill(Number(node))));
}

test.each([
  { name: 'no password where there is one', password: PASSWORD, error: NEED_PASSWORD },
  { name: 'a wrong password', password: PASSWORD, tried: 'wrong', error: NEED_PASSWORD },
  {
    name: 'shares of which too few fit',
    spoil: (idToken: string) => {
      spoilShare('1', idToken);
      spoilShare('2', idToken);
    },
    error: NEED_PASSWORD,
  },
  {
    name: 'an expired token',
    spoil: () => {
      aheadMs = HOUR_MS + 1000;
    },
    error: { code: 'ERR_GATE_INVALID' },
  },
])('$name brings nothing back and changes nothing', async ({ name, password, tried, ...fault }) => {
  const address = `${name.replaceAll(' ', '-')}@example.org`;
  const { phone, did } = await register(address, password);
  const credential = await phone.signIn(address);
  const before = onServers();
  fault.spoil?.(credential[1]);
  const recovery = phone.identity.recoverOidcSession(...credential, tried);
  await expect(recovery)
    .rejects.toMatchObject(fault.error)
    .finally(() => {
      aheadMs = 0;
    });
  expect(onServers()).toEqual(before);
  expect(await phone.devices.loadDeviceSession()).toMatchObject({ did });
});

test.each(['1', '2'])('a wrong share on node %s keeps nobody out', async (node) => {
  const address = `wrong-share-${node}@example.org`;
  const { phone, did } = await register(address, PASSWORD);
  const credential = await phone.signIn(address);
  spoilShare(node, credential[1]);
  expect(await phone.identity.recoverOidcSession(...credential, PASSWORD)).toMatchObject({ did });
  expect(await phone.identity.fetchPasswordHint(await reauth(phone, address))).toBe(HINT);
  const off = { oldPassword: PASSWORD, newPassword: null };
  await phone.identity.rekeyBackup(await reauth(phone, address), did, off);
  expect(await recover(address)).toMatchObject({ did });
});

/** Answers requests to paths that end so, until the result is called. */
function answerAt(path: string, reply: typeof fetch): () => void {
  const ask = fetch;
  vi.stubGlobal('fetch', (url: string, request: RequestInit) =>
    url.endsWith(path) ? reply(url, request) : ask(url, request),
  );
  return () => void vi.stubGlobal('fetch', ask);
}

/** Lets the store show each change to a backup only after a moment. */
function lagBehind(): void {
  const ask = fetch;
  let changedAt = 0;
  let seen: object = { found: false };
  vi.stubGlobal('fetch', async (url: string, request: RequestInit) => {
    if (/\/v1\/backup\/(?:put|delete)$/.test(url)) changedAt = Date.now();
    if (!url.endsWith('/v1/backup/get')) return ask(url, request);
    if (Date.now() - changedAt >= 300) seen = await (await ask(url, request)).json();
    return Response.json(seen);
  });
}

test('an identity whose backup the store denies is only replaced if the user agrees', async () => {
  const address = 'denied@example.org';
  const { did } = await register(address);
  const { identity, signIn } = await startPhone(network.config);
  const credential = await signIn(address);
  const refused = { code: 'ERR_OTHER_ACCOUNT' };
  const end = answerAt('/v1/backup/get', async () => Response.json({ found: false }));
  await expect(identity.registerWithZkProof(...credential)).rejects.toMatchObject(refused);
  expect(await identity.recoverOidcSession(...credential)).toBe('missing');
  end();
  await expect(identity.registerWithZkProof(...credential)).rejects.toMatchObject(refused);
  expect(await recover(address)).toMatchObject({ did });

  const { sub = '', aud = '', iss = '' } = decodeJwtClaims(credential[1]);
  network.state.backups.delete(bytesToB64(thresholdIndexOidc('google', sub, aud, iss)));
  const phone = await startPhone(network.config);
  const again = await phone.enter(address);
  expect(phone.questions).toEqual(['missing']);
  expect(await recover(address)).toMatchObject({ did: again });
});

test.each([
  ['all nodes refuse to answer', '/v2/recover', async () => new Response('', { status: 400 })],
  ['all nodes report a fault', '/v2/recover', async () => new Response('', { status: 500 })],
  ['a node is away', '/2/v2/recover', () => Promise.reject(new TypeError('connection lost'))],
  ['a node never answers', '/2/v2/recover', () => new Promise<Response>(() => {})],
])('nobody new is asked about an older identity while %s', async (name, path, reply) => {
  const { identity, signIn } = await startPhone(network.config);
  const credential = await signIn(`${name.replaceAll(/\W/g, '-')}@example.org`);
  answerAt(path, reply);
  expect(await identity.recoverOidcSession(...credential)).toBeNull();
});

test('a store that lags behind its last change keeps nobody from signing up', async () => {
  const { identity, signIn } = await startPhone(network.config);
  const credential = await signIn('lagging@example.org');
  lagBehind();
  const { did } = await identity.registerWithZkProof(...credential);
  expect(await recover('lagging@example.org')).toMatchObject({ did });
});

test('who broke off a registration is told to make an identity, not to wait', async () => {
  const phone = await startPhone(network.config);
  const address = 'broken-off@example.org';
  const admit = network.refuse('/v1/did/register');
  for (const tried of [address, 'another-account@example.org']) {
    await expect(
      phone.identity.registerWithZkProof(...(await phone.signIn(tried))),
    ).rejects.toThrow();
  }
  expect(await phone.identity.recoverOidcSession(...(await phone.signIn(address)))).toBeNull();
  admit();
  // The backup exists, but its identity was never registered. To another phone this looks as if the
  // store had lost the identity.
  expect(await recover(address)).toBe('unregistered');
  const { did } = await phone.identity.registerWithZkProof(...(await phone.signIn(address)));
  expect(await recover(address)).toMatchObject({ did });
});

test('who closes the app between backup and registration is asked about no older identity', async () => {
  const phone = await startPhone(network.config);
  const credential = await phone.signIn('closed@example.org');
  const ask = fetch;
  const closed = new Promise<void>((close) => {
    vi.stubGlobal('fetch', async (url: string, request: RequestInit) => {
      const reply = await ask(url, request);
      if (!url.endsWith('/v1/backup/put')) return reply;
      close();
      return new Promise(() => {});
    });
  });
  void phone.identity.registerWithZkProof(...credential);
  await closed;

  const { identity, signIn } = await startPhone(network.config, phone.folder);
  expect(await identity.recoverOidcSession(...(await signIn('closed@example.org')))).toBeNull();
  const { did } = await identity.registerWithZkProof(...(await signIn('closed@example.org')));
  expect(await recover('closed@example.org')).toMatchObject({ did });
});

test('an identity whose creation only seemed to fail never counts as broken off', async () => {
  const phone = await startPhone(network.config);
  const credential = await phone.signIn('seemed-to-fail@example.org');
  const ask = fetch;
  vi.stubGlobal('fetch', async (url: string, request: RequestInit) => {
    const reply = await ask(url, request);
    const isLost = /did.register$|account-ik$/.test(url);
    return isLost ? Response.json({ error: { code: 'ERR_INTERNAL' } }, { status: 400 }) : reply;
  });
  await expect(phone.identity.registerWithZkProof(...credential)).rejects.toThrow();
  vi.stubGlobal('fetch', ask);
  const { recoverOidcSession } = phone.identity;
  expect(await recoverOidcSession(...credential)).toMatchObject({ did: expect.any(String) });

  // Later the store no longer knows the identity.
  vi.stubGlobal('fetch', async (url: string, request: RequestInit) =>
    url.endsWith('account-ik') ? Response.json({}) : ask(url, request),
  );
  expect(await recoverOidcSession(...credential)).toBe('unregistered');
});

test.each([
  ['is lost', () => Promise.reject(new TypeError('connection lost'))],
  [
    'takes the repeated request for a second use of its payment',
    async () => Response.json({ error: { code: 'ERR_PAYMENT_REPLAYED' } }, { status: 409 }),
  ],
])('a registration counts although its answer %s', async (name, answer) => {
  const phone = await startPhone(network.config);
  const credential = await phone.signIn(`${name.replaceAll(' ', '-')}@example.org`);
  const ask = fetch;
  vi.stubGlobal('fetch', async (url: string, request: RequestInit) => {
    const reply = await ask(url, request);
    return url.endsWith('/v1/did/register') ? answer() : reply;
  });
  const { did } = await phone.identity.registerWithZkProof(...credential);
  expect(await phone.devices.loadDeviceSession()).toMatchObject({ did });
});

test('a registration counts although the nodes go away once they have their shares', async () => {
  const phone = await startPhone(network.config);
  const credential = await phone.signIn('away@example.org');
  const ask = fetch;
  let isKept = false;
  vi.stubGlobal('fetch', async (url: string, request: RequestInit) => {
    if (isKept && url.endsWith('/v2/recover')) throw new TypeError('connection lost');
    isKept ||= url.endsWith('/3/v2/backup');
    return ask(url, request);
  });
  const { did } = await phone.identity.registerWithZkProof(...credential);
  expect(await recover('away@example.org')).toMatchObject({ did });
});

test('a registration counts although the connection ends right after it', async () => {
  const phone = await startPhone(network.config);
  const credential = await phone.signIn('offline@example.org');
  const ask = fetch;
  let isRegistered = false;
  vi.stubGlobal('fetch', async (url: string, request: RequestInit) => {
    if (isRegistered) throw new TypeError('connection lost');
    isRegistered = url.endsWith('/v1/did/register');
    return ask(url, request);
  });
  const { did } = await phone.identity.registerWithZkProof(...credential);
  expect(await phone.devices.loadDeviceSession()).toMatchObject({ did });
});

test('a token that expires before the proof makes no identity', async () => {
  const phone = await startPhone(network.config);
  const credential = await phone.signIn('late@example.org');
  const before = onServers();
  aheadMs = HOUR_MS + 1000;
  await expect(phone.identity.registerWithZkProof(...credential))
    .rejects.toMatchObject({ code: 'ERR_BAD_TOKEN' })
    .finally(() => {
      aheadMs = 0;
    });
  expect(onServers()).toEqual(before);
  expect(await phone.devices.loadDeviceSession()).toBeNull();
});

test.each([
  { nodes: 'one node', count: 1 },
  { nodes: 'three nodes with the same share', count: 3 },
])('no identity is made that $nodes could not bring back', async ({ count }) => {
  const THRESHOLD_NODES = network.config.THRESHOLD_NODES.slice(0, count).map((node) => ({
    ...node,
    shareIndex: 1,
  }));
  const THRESHOLD_SRV_NAME = '_threshold._tcp.example';
  const settings = { THRESHOLD_NODES, THRESHOLD_SRV_NAME, LOCAL_NETWORK: false };
  const phone = await startPhone({ ...network.config, ...settings });
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    if (url.startsWith('https:')) throw new Error('the DNS servers are out of reach');
    return fetch(url, init);
  });
  const before = onServers();
  const refused = phone.identity.registerWithZkProof(...(await phone.signIn('few@example.org')));
  await expect(refused).rejects.toThrow('未配置门限网络，无法完成可恢复注册');
  expect(onServers()).toEqual(before);
});

test('the two-step password: a hint without it, a change with the old one only, and off again', async () => {
  const address = 'hint@example.org';
  const { phone, did } = await register(address, PASSWORD);
  const { fetchPasswordHint, rekeyBackup } = phone.identity;
  expect(await fetchPasswordHint(await reauth(phone, address))).toBe(HINT);

  const off = { oldPassword: 'wrong', newPassword: null };
  const before = onServers();
  await expect(rekeyBackup(await reauth(phone, address), did, off)).rejects.toThrow(
    '当前密码不正确',
  );
  expect(onServers()).toEqual(before);

  const admit = network.refuse('/v1/pwhint/put');
  const change = { oldPassword: PASSWORD, newPassword: 'another', hint: HINT };
  await expect(rekeyBackup(await reauth(phone, address), did, change)).rejects.toThrow();
  admit();

  // Users repeat a change whose answer was lost. So both changing the two-step password and turning
  // it off must work twice.
  const end = { ...off, oldPassword: 'another' };
  for (const each of [change, change, end, end, change, end]) {
    await rekeyBackup(await reauth(phone, address), did, each);
  }
  expect(await fetchPasswordHint(await reauth(phone, address))).toBeNull();
  expect(await recover(address)).toMatchObject({ did });
});

test('a device is removed, then the identity; the same sign-in makes a new one', async () => {
  const address = 'gone@example.org';
  const { phone, did } = await register(address);
  const first = await phone.devices.loadDeviceSession();
  const other = await register('other@example.org');
  if (!first) throw new Error('the phone has no session');

  const { revokeDevice, revokeDid, registerWithZkProof } = phone.identity;
  const strangers = await reauth(phone, 'other@example.org');
  const notTheirs = '你选择的账号不属于此身份';
  await expect(revokeDevice(strangers, did, first.signerPub)).rejects.toThrow(notTheirs);
  await expect(revokeDid(strangers, did)).rejects.toThrow(notTheirs);

  await revokeDevice(await reauth(phone, address), did, first.signerPub);
  expect(await phone.devices.selfDeviceState(first)).toBe('revoked');

  await revokeDid(await reauth(phone, address), did);
  expect(await phone.store.storeGetAccountIK(did)).toMatchObject({ valid: false });
  expect(await recover(address)).toBeNull();
  const again = await registerWithZkProof(...(await phone.signIn(address)));
  expect(again.did).not.toBe(did);
  expect(await phone.store.storeGetAccountIK(other.did)).toMatchObject({ valid: true });
});

test('a backup with a two-step password is replaced only after its identity was revoked', async () => {
  const address = 'half-gone@example.org';
  const { phone, did } = await register(address, PASSWORD);
  const other = await startPhone(network.config);
  const credential = await other.signIn(address);
  const { recoverOidcSession, registerWithZkProof } = other.identity;
  await expect(registerWithZkProof(...credential)).rejects.toMatchObject({
    code: 'ERR_OTHER_ACCOUNT',
  });

  // The app is closed right after the identity was revoked, before the app deletes the backup.
  const owner = await reauth(phone, address);
  const ask = fetch;
  await new Promise<void>((resolve, reject) => {
    vi.stubGlobal('fetch', async (url: string, request: RequestInit) => {
      const reply = await ask(url, request);
      if (!url.endsWith('/v1/did/revoke')) return reply;
      resolve();
      return new Promise(() => {});
    });
    phone.identity.revokeDid(owner, did, PASSWORD).catch(reject);
  });
  vi.stubGlobal('fetch', ask);

  expect(await recoverOidcSession(...credential, PASSWORD)).toBe('revoked');
  const again = await registerWithZkProof(...credential);
  expect(await recover(address)).toMatchObject({ did: again.did });
});

test('an iPhone with a new installation is a new device, although the old keys are still there', async () => {
  const address = 'iphone@example.org';
  const { phone, did } = await register(address);
  const former = await phone.devices.loadDeviceSession();
  const { keyValue } = await import('@/platform/storage/key-value');
  await keyValue.removeItems(await keyValue.keys());

  const { devices, identity, signIn } = await startPhone(network.config, phone.folder);
  expect(await devices.deviceSessionForDid(did)).toEqual(former);
  const found = await identity.recoverOidcSession(...(await signIn(address)));
  expect(found).toMatchObject({
    did,
    session: { deviceId: expect.not.stringMatching(`${former?.deviceId}`) },
  });
});

test('a phone whose app was closed during a sign-in is still the same device at the next one', async () => {
  const address = 'halfway@example.org';
  // This saves the phone's keys, but doesn't sign in with them.
  const { phone } = await register(address);
  const { deviceId } = (await phone.devices.loadDeviceSession()) ?? {};

  const { identity, signIn } = await startPhone(network.config, phone.folder);
  const found = await identity.recoverOidcSession(...(await signIn(address)));
  expect(found).toMatchObject({ session: { deviceId } });
});

test('a wallet makes an identity, and signs for nobody else', async () => {
  const { identity } = await startPhone(network.config);
  const wallet = aWallet();
  const salt = identity.generateSalt();
  expect(await identity.recoverWalletSession(wallet)).toBeNull();
  const { did } = await identity.registerWalletWithProof({ ...wallet, salt });
  expect(wallet.signed).toEqual([
    expect.stringMatching(/^Use this signature to verify whether a DID identity has already/),
    expect.stringMatching(/^Use this signature to verify the core process/),
    expect.stringMatching(/^Use this signature to verify that you can use/),
  ]);
  expect(await identity.recoverWalletSession(wallet)).toMatchObject({ did });

  const { address } = aWallet();
  const mixedUp = identity.registerWalletWithProof({ ...wallet, address, salt });
  await expect(mixedUp).rejects.toThrow('你选择的账号不属于此身份');
});

test('a wallet whose fee was refused can try again without a new sign-in', async () => {
  const { identity } = await startPhone(network.config);
  const wallet = aWallet();
  const register = (salt: string) => identity.registerWalletWithProof({ ...wallet, salt });
  expect(await identity.recoverWalletSession(wallet)).toBeNull();
  const refusal = { error: { code: 'ERR_PAYMENT_REPLAYED' } };
  const end = answerAt('/v1/did/register', async () => Response.json(refusal, { status: 409 }));
  await expect(register('1')).rejects.toMatchObject(refusal.error);
  end();
  lagBehind();
  const { did } = await register('2');
  expect(await identity.recoverWalletSession(wallet)).toMatchObject({ did });
});

test('an identity that the store registers late can be restored, though the user has tried again', async () => {
  const { identity } = await startPhone(network.config);
  const wallet = aWallet();
  const register = (salt: string) => identity.registerWalletWithProof({ ...wallet, salt });
  expect(await identity.recoverWalletSession(wallet)).toBeNull();
  let late: Parameters<typeof fetch> | undefined;
  const end = answerAt('/v1/did/register', async (...request) => {
    late = request;
    return new Response('', { status: 504 });
  });
  await expect(register('1')).rejects.toMatchObject({ status: 504 });
  end();
  await expect(register('2')).rejects.toMatchObject({ code: 'ERR_OTHER_ACCOUNT' });
  if (late) await fetch(...late);
  const did = walletDid(wallet.address, '1');
  expect(await identity.recoverWalletSession(wallet)).toMatchObject({ did });
});

test('a wallet that was free at the sign-in leaves alone what another phone has made since', async () => {
  const late = await startPhone(network.config);
  const { identity } = await startPhone(network.config);
  const wallet = aWallet();
  expect(await late.identity.recoverWalletSession(wallet)).toBeNull();
  const { did } = await identity.registerWalletWithProof({ ...wallet, salt: '1' });

  wallet.signed.length = 0;
  for (const salt of ['2', '3']) {
    const refused = late.identity.registerWalletWithProof({ ...wallet, salt });
    await expect(refused).rejects.toMatchObject({ code: 'ERR_OTHER_ACCOUNT' });
    expect(wallet.signed.splice(0)).toHaveLength(2);
  }
  expect(await identity.recoverWalletSession(wallet)).toMatchObject({ did });
});

function aWallet() {
  const key = secp256k1.utils.randomSecretKey();
  const publicKey = secp256k1.getPublicKey(key, false).subarray(1);
  const signed: string[] = [];
  return {
    address: `0x${toHex(keccak_256(publicKey).subarray(12))}`,
    signed,
    async web3SignChallenge(text: Uint8Array) {
      signed.push(new TextDecoder().decode(text));
      const prefix = utf8(`\x19Ethereum Signed Message:\n${text.length}`);
      const [recovery = 0, ...rest] = secp256k1.sign(keccak_256(concatU8(prefix, text)), key, {
        prehash: false,
        format: 'recovered',
      });
      return Uint8Array.of(...rest, recovery + 27);
    },
  };
}

function onServers() {
  const { accounts, devices, backups, hints } = network.state;
  return [accounts, devices, backups, hints].map((table) => table.list());
}
