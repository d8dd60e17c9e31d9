import { expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { canonicalDid, type Did } from '@/lib/did';
import { setPresenceViewer } from './peer-presence';
import { playStores } from './servers-fixture';
import { usePeerPresence } from './use-peer-presence';

test('the label of somebody appears once the store has answered', async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  playStores(() => ({ coarseSeen: 'COARSE_SEEN_ONLINE', visible: true }));
  setPresenceViewer('ann');
  const { result, rerender } = await renderHook((did?: Did) => usePeerPresence(did));
  expect(result.current).toEqual({ online: false, label: '' });
  await rerender(canonicalDid('ab'.repeat(16)));
  await expect.poll(() => result.current).toEqual({ online: true, label: '在线' });
});
