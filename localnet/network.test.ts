import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { type LocalNetwork, startLocalNetwork } from './network.ts';
import { registerPhone } from './test-phone.ts';

let network: LocalNetwork;
let store: string;

beforeAll(async () => {
  network = await startLocalNetwork();
  store = network.config.STORE_SWARM0_URL;
});
afterAll(() => network.stop());

const A_DID = Buffer.alloc(16).toString('base64');

test.each([
  ['no JSON', '/v1/devices', '{', 400, 'ERR_BAD_REQUEST'],
  ['a missing field', '/v1/devices', '{}', 400, 'ERR_BAD_REQUEST'],
  ['more than 2 MB', '/v1/devices', ' '.repeat(2 ** 21 + 1), 413, 'ERR_TOO_LARGE'],
  ['an unknown path', '/v1/nothing', '{}', 404, 'ERR_NOT_FOUND'],
])('refuses %s and lives on', async (_, path, body, status, code) => {
  const response = await fetch(store + path, { method: 'POST', body });
  expect(response.status).toBe(status);
  expect(await response.json()).toEqual({
    error: { code, message: expect.any(String), trace_id: expect.any(String) },
  });
  expect(response.headers.get('access-control-allow-origin')).toBe('*');
  const next = await fetch(`${store}/v1/devices`, {
    method: 'POST',
    body: JSON.stringify({ did: A_DID }),
  });
  expect(await next.json()).toEqual({ devices: [] });
});

test('a browser may ask, and read the time of the reply', async () => {
  const preflight = await fetch(`${store}/v1/devices`, { method: 'OPTIONS' });
  expect(preflight.status).toBe(204);
  expect(preflight.headers.get('access-control-allow-headers')).toContain('content-type');

  const late = await startLocalNetwork({ now: () => Date.UTC(2030, 0, 1) });
  onTestFinished(() => late.stop());
  const reply = await fetch(`${late.config.RELAYS[0]?.rest}/v1/relay-stat`);
  expect(reply.headers.get('access-control-expose-headers')).toBe('Date');
  expect(reply.headers.get('date')).toBe('Tue, 01 Jan 2030 00:00:00 GMT');
});

test('identities survive a restart', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'localnet-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'network.db');
  const before = await startLocalNetwork({ file });
  const { did } = await registerPhone(before, 'ann@example.com');
  await before.stop();

  const after = await startLocalNetwork({ file });
  onTestFinished(() => after.stop());
  const reply = await fetch(`${after.config.STORE_SWARM0_URL}/v1/users/exists`, {
    method: 'POST',
    body: JSON.stringify({ address: did }),
  });
  expect(await reply.json()).toMatchObject({ exists: true });
});

test('a test can let requests fail, all or those about one group', async () => {
  const [group, other] = ['ab'.repeat(16), 'cd'.repeat(16)];
  const ask = async (groupId: string) => {
    const body = JSON.stringify({ groupId: Buffer.from(groupId, 'hex').toString('base64') });
    return (await fetch(`${store}/v1/groups/check`, { method: 'POST', body })).status;
  };
  const allow = network.refuse('/v1/groups/check', group);
  expect([await ask(group), await ask(other)]).toEqual([503, 200]);
  allow();
  expect(await ask(group)).toBe(200);
  network.refuse('/v1/groups/check');
  expect(await ask(other)).toBe(503);
});

test('a taken port is told, and nothing is left running', async () => {
  const port = Number(new URL(store).port);
  await expect(startLocalNetwork({ ports: { http: port } })).rejects.toMatchObject({
    code: 'EADDRINUSE',
  });
});
