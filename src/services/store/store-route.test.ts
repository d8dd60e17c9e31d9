import { expect, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { CodedError } from '@/lib/errors';
import { didNamed } from '../../../test/did-named';
import { playStores } from './servers-fixture';
import {
  resolveStoreForBackupIndex,
  resolveStoreForDid,
  resolveStoreForGroup,
  resolveStoreForSession,
  withRouteSelfHeal,
} from './store-route';

test('relays know the address of the store, and else it is the configured one', async () => {
  const { lookUps } = playStores(() => ({}));
  expect(await resolveStoreForSession(Uint8Array.of(0xab))).toBe('https://store.example');
  expect(lookUps[0]?.body).toEqual({ type: 'session', addr: '0xab' });

  const endpoints = [{ host: 'store.example', http_port: 8443 }];
  vi.stubGlobal('fetch', async () => Response.json({ endpoints }));
  expect(await resolveStoreForDid(didNamed('01'))).toBe('http://store.example:8443');

  vi.spyOn(console, 'warn').mockReturnValue();
  configureBuild({
    LOCAL_NETWORK: false,
    RELAYS: [],
    STORE_SWARM0_URL: 'https://first.example',
  });
  expect(await resolveStoreForDid(didNamed('02'))).toBe('https://first.example');
  // If two stores are configured, neither may be chosen by guessing: the wrong one would say that
  // the group or the backup doesn't exist.
  const group = Uint8Array.of(0xcd);
  configureBuild({ RELAYS: [], STORE_SWARM1_URL: 'https://second.example' });
  await expect(resolveStoreForGroup(group)).rejects.toMatchObject({ code: 'ERR_NETWORK' });
  await expect(resolveStoreForBackupIndex('ab')).rejects.toMatchObject({ code: 'ERR_NETWORK' });
});

test.each([
  { code: 'ERR_WRONG_SHARD', calls: ['old', 'new'] },
  { code: 'ERR_GRANT_INVALID', calls: ['old'] },
])('after $code the stores asked are $calls', async ({ code, calls }) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  let route = 'old';
  const asked: string[] = [];
  const call = withRouteSelfHeal(
    async () => {
      route = 'new';
    },
    async () => route,
    async (store) => {
      asked.push(store);
      if (store === 'old') throw new CodedError(code);
      return 'done';
    },
  );
  if (calls.length > 1) expect(await call).toBe('done');
  else await expect(call).rejects.toMatchObject({ code });
  expect(asked).toEqual(calls);
});
