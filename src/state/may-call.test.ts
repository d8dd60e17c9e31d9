import { expect, test, vi } from 'vitest';
import type { Did } from '@/lib/did';
import { pullContacts } from '@/services/contacts/contact-service';
import type { RemoteContact } from '@/services/contacts/contact-types';
import { didNamed } from '../../test/did-named';
import { mayCall } from './may-call';

const [ME, FRIEND, STRANGER] = [didNamed('me'), didNamed('friend'), didNamed('stranger')];

/** The contacts on this phone, and those that the store has. */
const [known, stored] = vi.hoisted(() => [new Set<Did>(), new Set<Did>()]);

vi.mock('@/services/account/remark-key', () => ({ loadRemarkPdk: async () => null }));
vi.mock('@/services/contacts/contact-service', () => ({
  pullContacts: vi.fn(async () => ({
    edges: Array.from(stored, (peerDid) => ({ peerDid, state: 'single' })),
  })),
  pullBlocks: async () => [],
}));
vi.mock('./contacts', () => ({
  contactsReady: async () => {},
  contactsLoadedFor: () => true,
  getContact: () => undefined,
  isContact: (did: Did) => known.has(did),
  isBlocked: () => false,
  getContactWriteRevision: () => 0,
  sendUnsentChanges: async () => {},
  withUnsentChanges: (_: Did, contacts: RemoteContact[]) => ({ contacts, blocked: [] }),
  reconcileRemoteSocial(contacts: RemoteContact[]) {
    for (const { did } of contacts) known.add(did);
    return 0;
  },
}));
vi.mock('./privacy-prefs', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  privacyPrefsLoadedFor: () => true,
  getPrivacyPrefsSnapshot: () => ({ whoCanCall: 'contacts', callAllowlist: [] }),
  refreshPrivacyPrefs: async () => {},
}));

test('strangers who call all the time cost few requests, and no new friend is refused', async () => {
  vi.useFakeTimers();
  const calls: Promise<boolean>[] = [];
  for (let second = 0; second < 60; second += 1) {
    calls.push(mayCall(ME, STRANGER));
    await vi.advanceTimersByTimeAsync(1000);
  }
  // The user adds the friend on another device, and the friend calls soon after that.
  stored.add(FRIEND);
  await vi.advanceTimersByTimeAsync(2000);
  const friendCalls = mayCall(ME, FRIEND);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await friendCalls).toBe(true);
  expect(new Set(await Promise.all(calls))).toEqual(new Set([false]));
  expect(vi.mocked(pullContacts).mock.calls.length).toBeLessThanOrEqual(8);
  vi.useRealTimers();
});
