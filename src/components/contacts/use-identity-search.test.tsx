import { expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { canonicalDid } from '@/lib/did';
import { searchGlobal } from '@/state/contacts';
import { useIdentitySearch } from './use-identity-search';

vi.mock('@/state/contacts', () => ({ searchGlobal: vi.fn() }));

const ANN = canonicalDid('a'.repeat(32));

test('what was found stays for the next letters, but not for a new search', async () => {
  vi.mocked(searchGlobal).mockResolvedValueOnce([{ did: ANN }]);
  const { result, rerender } = await renderHook((query = '') => useIdentitySearch(query), {
    initialProps: 'annab',
  });
  await expect
    .poll(() => result.current)
    .toMatchObject({ hits: [{ did: ANN }], isSearching: false });

  // The next searches never get an answer, so the test sees what is shown during a search.
  vi.mocked(searchGlobal).mockReturnValue(new Promise(() => {}));
  await rerender('annabe');
  expect(result.current).toMatchObject({ hits: [{ did: ANN }], isSearching: true });
  await rerender('ann');
  expect(result.current).toMatchObject({ hits: [], isSearching: false });
  await rerender('bennet');
  expect(result.current).toMatchObject({ hits: [], isSearching: true });

  vi.mocked(searchGlobal).mockRejectedValueOnce(new Error('offline'));
  await rerender('benne');
  await expect.poll(() => result.current).toMatchObject({ hits: [], hasFailed: true });
});
