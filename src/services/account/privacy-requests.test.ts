import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { hexToB64 } from '@/services/store/bytes';
import { playStores } from '@/services/store/servers-fixture';
import { DEFAULT_PRIVACY_PREFS, getPrivacyPrefs, putPrivacyPrefs } from './privacy-requests';

const BODY = 'b'.repeat(32);
const BEN = canonicalDid(BODY);

test('a record travels to the store and back', async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  const kept: Record<string, unknown>[] = [];
  const { session } = playStores(({ path, body }) => {
    if (path.endsWith('/get')) return { found: true, prefs: kept[0] };
    kept.push(body.prefs as Record<string, unknown>);
    return {};
  });
  const prefs = {
    ...DEFAULT_PRIVACY_PREFS,
    ...{ whoCanMsg: 'allowlist' as const, msgAllowlist: [BEN], hideReadReceipt: true, version: 4 },
  };
  expect(await putPrivacyPrefs(prefs, session.did)).toEqual({ version: 4 });
  expect(kept[0]).toMatchObject({ msgAllowlist: [hexToB64(BODY)], version: '4' });
  expect(await getPrivacyPrefs(session.did)).toEqual({
    prefs,
    found: true,
  });
});

test('what this app does not know counts as strict', async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  playStores(() => ({ found: true, prefs: { whoCanMsg: 'PRIVACY_SCOPE_FRIENDS_OF_FRIENDS' } }));
  const { prefs } = await getPrivacyPrefs();
  expect(prefs).toMatchObject({ whoCanMsg: 'contacts', whoCanCall: 'contacts', version: 0 });
});
