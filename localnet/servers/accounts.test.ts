import { afterAll, beforeAll, expect, test } from 'vitest';
import { type LocalNetwork, startLocalNetwork } from '../network.ts';
import { addDevice, base64, post, registerPhone, type TestPhone } from '../test-phone.ts';

let network: LocalNetwork;
let ann: TestPhone;

beforeAll(async () => {
  network = await startLocalNetwork();
  ann = await registerPhone(network, 'ann@example.com');
});
afterAll(() => network.stop());

const register = (registration: object) =>
  post(`${network.config.STORE_SWARM0_URL}/v1/did/register`, registration);

test('an identity belongs to the first account key that registers it', async () => {
  expect(ann.registered.registeredAt).toMatch(/^\d+$/);
  expect(await register(ann.registration)).toEqual(ann.registered);
  const { did, accountIk } = ann;
  expect(await ann.ask('/v1/users/account-ik', { did })).toEqual({
    accountIkPub: base64(accountIk.publicKey),
    valid: true,
  });

  const other = await registerPhone(network, 'eve@example.com');
  const stolen = { ...other.registration, publicSignals: ann.registration.publicSignals };
  expect(await register(stolen)).toMatchObject({ error: { code: 'ERR_BAD_REQUEST' } });
});

test('a one-time prekey goes to one caller only, even when its upload is sent twice', async () => {
  const ben = await registerPhone(network, 'ben@example.com');
  const { did, device } = ben;
  const bundle = async () => {
    const { devices } = await ann.ask('/v1/users/prekey-bundle', { did });
    return devices[0]?.oneTimePrekey?.id;
  };
  expect([await bundle(), await bundle(), await bundle()]).toEqual([1, 2, undefined]);

  const upload = { did, deviceId: device.deviceId, oneTimePrekeys: [...device.oneTimePrekeys] };
  expect(await ben.ask('/v1/users/prekeys', upload)).toEqual({ opkTotal: 0 });
  const fresh = { id: 3, pub: base64(new Uint8Array(32)) };
  expect(await ben.ask('/v1/users/prekeys', { ...upload, oneTimePrekeys: [fresh] })).toEqual({
    opkTotal: 1,
  });
  expect(await ben.ask('/v1/devices/publish', { did, device })).toEqual({});
  expect(await bundle()).toBeUndefined();
});

test('a revoked device stays in the list, and can do nothing more', async () => {
  const cat = await registerPhone(network, 'cat@example.com');
  const second = addDevice(network, cat);
  const { did, device } = second;
  const login = { did, deviceId: device.deviceId };
  expect(await second.ask('/v1/users/login', login)).toMatchObject({
    error: { code: 'ERR_GRANT_INVALID' },
  });
  expect(await second.ask('/v1/devices/publish', { did, device })).toEqual({});
  expect(await second.ask('/v1/users/login', login)).toEqual({});

  const revocation = { did, signerPub: device.signerPub };
  // Another identity's request to revoke the device has no effect.
  await ann.ask('/v1/devices/revoke', { did: ann.did, signerPub: device.signerPub });
  expect(await second.ask('/v1/users/login', login)).toEqual({});
  for (const _ of ['once', 'again']) {
    expect(await cat.ask('/v1/devices/revoke', revocation)).toEqual({});
  }
  expect(await second.ask('/v1/users/login', login)).toMatchObject({
    error: { code: 'ERR_GRANT_INVALID' },
  });
  const { devices } = await ann.ask('/v1/devices', { did });
  expect(devices.filter(({ revoked }) => revoked)).toMatchObject([{ deviceId: device.deviceId }]);
  expect((await ann.ask('/v1/users/prekey-bundle', { did })).devices).toHaveLength(1);
});

test('the eleventh device takes the place of the one that was idle longest', async () => {
  const dan = await registerPhone(network, 'dan@example.com');
  const { did } = dan;
  for (let count = 0; count < 10; count += 1) {
    const { ask, device } = addDevice(network, dan);
    await ask('/v1/devices/publish', { did, device });
  }
  const { devices } = await ann.ask('/v1/devices', { did });
  expect(devices).toHaveLength(11);
  expect(devices.filter(({ revoked }) => revoked)).toMatchObject([
    { deviceId: dan.device.deviceId },
  ]);
});

test('a revoked identity keeps its key, but nobody can use it', async () => {
  const { ask, did, accountIk } = await registerPhone(network, 'eli@example.com');
  expect(await ask('/v1/did/revoke', { did })).toEqual({});
  expect(await ask('/v1/devices', { did })).toMatchObject({ devices: [{ revoked: true }] });
  expect(await ask('/v1/users/account-ik', { did })).toEqual({
    accountIkPub: base64(accountIk.publicKey),
    valid: false,
  });
  expect(await ask('/v1/settings/get', { ownerDid: did })).toMatchObject({
    error: { code: 'ERR_DID_REVOKED' },
  });
});

test('a payment is seen once and registers one identity', async () => {
  const { config } = network;
  const payer = '0x00000000000000000000000000000000000000aa';
  const transfersOf = async (chain: string) => {
    const reply = await fetch(`${config.SCAN_BASE_URL}/v1/transfers/${chain}/${payer}?window=1800`);
    return reply.json();
  };
  expect(await transfersOf('nowhere')).toMatchObject({ error: { code: 'ERR_UNKNOWN_CHAIN' } });
  const { transfers } = await transfersOf('eth-sepolia');
  expect(transfers).toMatchObject([{ from: payer, amount: '100000' }]);

  const paid = { chain: 'eth-sepolia', payer, txHash: base64(transfers[0].tx_hash.slice(2)) };
  const unregistered = async (address: string) => {
    const { did, registration } = await registerPhone(network, address);
    network.state.accounts.delete(did);
    return registration;
  };
  const [fay, gil] = [await unregistered('fay@example.com'), await unregistered('gil@example.com')];
  const unknown = { ...fay, ...paid, txHash: base64(new Uint8Array(32)) };
  expect(await register(unknown)).toMatchObject({ error: { code: 'ERR_PAYMENT_NOT_CONFIRMED' } });
  expect(await register({ ...fay, ...paid })).toHaveProperty('registeredAt');
  expect(await register({ ...gil, ...paid })).toMatchObject({
    error: { code: 'ERR_PAYMENT_REPLAYED' },
  });
  // A payment stays on the chain after it was used for a registration, so the next one is listed
  // together with it.
  const { transfers: later } = await transfersOf('eth-sepolia');
  expect(later).toHaveLength(2);
  expect(later).toContainEqual(transfers[0]);
});
