import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { clearSwarmLookupCache } from '@/services/store/swarm-lookup';
import { getPasswordHint, putPasswordHint } from './password-hint';

const [SWARM_0, SWARM_1] = ['https://swarm0.example', 'https://swarm1.example'];
const INDEX = btoa('i'.repeat(32));
const GATING = { oidc: { idToken: '', ephPk: '', maxEpoch: 1, randomness: '', sigEph: '' } };
const HINT = { hintEnc: Uint8Array.of(1, 2, 3), enabled: true };
const NONE = { hintEnc: new Uint8Array(), enabled: false };

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  configureBuild({
    STORE_SWARM0_URL: SWARM_0,
    STORE_SWARM1_URL: SWARM_1,
    LOCAL_NETWORK: false,
  });
  clearSwarmLookupCache();
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Imitates the stores. `own` is responsible for the hint, `down` answers with an error, and `kept`
 * has the hints that stores already have. Returns the hints that are written, by host.
 */
function play({ own = 'own.example', down = '', kept = {} as Record<string, object> } = {}) {
  const written: [string, object][] = [];
  vi.stubGlobal('fetch', async (url: string, { body }: { body: string }) => {
    const { hostname, pathname } = new URL(url);
    if (pathname.endsWith('/v1/swarm-lookup')) {
      return Response.json({ endpoints: [{ host: own, http_port: 443 }], ttl_seconds: 60 });
    }
    if (hostname === down) return Response.json({}, { status: 500 });
    if (pathname === '/v1/pwhint/get') {
      return Response.json(hostname in kept ? { found: true, hint: kept[hostname] } : {});
    }
    written.push([hostname, JSON.parse(body).hint]);
    return Response.json({ storedAt: String(written.length) });
  });
  return written;
}

test('a hint lies in one store, and no older one in the others', async () => {
  const written = play({ down: 'swarm1.example' });
  expect(await putPasswordHint(INDEX, HINT, GATING)).toEqual({ storedAt: 1 });
  expect(written).toEqual([
    ['own.example', { hintEnc: 'AQID', enabled: true }],
    ['swarm0.example', { hintEnc: '', enabled: false }],
  ]);
});

test('switched off, it has to go everywhere', async () => {
  const written = play({ own: 'swarm0.example' });
  expect(await putPasswordHint(INDEX, NONE, GATING)).toEqual({ storedAt: 2 });
  expect(written.map(([host]) => host)).toEqual(['swarm0.example', 'swarm1.example']);

  clearSwarmLookupCache();
  expect(play({ down: 'own.example' })).toEqual([]);
  await expect(putPasswordHint(INDEX, NONE, GATING)).rejects.toMatchObject({ status: 500 });
});

test('the first store that has a hint tells it', async () => {
  play({ kept: { 'swarm0.example': { hintEnc: 'AQID' }, 'swarm1.example': { hintEnc: 'AA==' } } });
  expect(await getPasswordHint(INDEX, GATING)).toEqual({ ...HINT, enabled: false, found: true });
  play();
  expect(await getPasswordHint(INDEX, GATING)).toEqual({
    hintEnc: null,
    enabled: false,
    found: false,
  });
});
