import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { hexToB64 } from './bytes';
import { batchGetPresence } from './presence-calls';
import { playStores, refuse } from './servers-fixture';

const BODIES = ['ff', '11', '22'].map((byte) => byte.repeat(16));
const viewOf = (body: string) => ({
  subjectDid: hexToB64(body),
  coarseSeen: 'COARSE_SEEN_N_DAYS_AGO',
  visible: true,
});

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'info').mockReturnValue();
});

test('an answer about somebody else counts for nobody', async () => {
  const [first, second, third] = BODIES as [string, string, string];
  const { asked } = playStores(() => ({ views: [first, third, third].map(viewOf) }));
  const dids = [first, second, first, third].map((body) => canonicalDid(body));
  const seen = { coarseSeen: 'n_days_ago', visible: true };
  expect(await batchGetPresence('https://store.example', dids)).toEqual(
    new Map([first, third].map((body) => [body, seen])),
  );
  expect(asked[0]?.body.subjectDids).toEqual(BODIES.map(hexToB64));
});

test.each([
  { name: 'a store without batches', count: 1, code: 'ERR_BATCH_PRESENCE_UNAVAILABLE' },
  { name: 'too many', count: 501, code: 'ERR_BATCH_TOO_LARGE' },
])('$name', async ({ count, code }) => {
  playStores(() => refuse(404));
  const dids = Array.from({ length: count }, (_, place) =>
    canonicalDid(`${place}`.padStart(32, '0')),
  );
  await expect(batchGetPresence('https://store.example', dids)).rejects.toMatchObject({ code });
});
