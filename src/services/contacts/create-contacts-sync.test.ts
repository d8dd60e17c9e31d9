import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { canonicalDid, type Did } from '@/lib/did';
import type { PrivacyScope } from '@/services/account/privacy-requests';
import { sealContactRemark } from '@/services/crypto/social-crypto';
import { didNamed } from '../../../test/did-named';
import type { RelationEdge, RemoteContact } from './contact-types';
import { createContactsSync } from './create-contacts-sync';

const ME = canonicalDid('0'.repeat(32));
const ANN = canonicalDid('a'.repeat(32));
const [GIVEN, PULLED] = [didNamed('given'), didNamed('pulled')];
const KEY = new Uint8Array(32).fill(1);

const rules = (whoCanMsg: PrivacyScope = 'anyone', whoCanCall: PrivacyScope = 'anyone') => ({
  whoCanMsg,
  whoCanCall,
});

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
});

function setUp(remarkEnc?: string) {
  const edge: RelationEdge = {
    ownerDid: ME,
    peerDid: ANN,
    state: 'single',
    remarkEnc,
    updatedAt: 9,
  };
  const phone = { loadedFor: ME, revision: 0 };
  const ports = {
    contactsReady: async () => {},
    contactsLoadedFor: (did: Did) => did === phone.loadedFor,
    isBlockListReadyForAccount: (did: Did) => did === phone.loadedFor,
    getContactWriteRevision: () => phone.revision,
    sendUnsentChanges: vi.fn(async () => {}),
    withUnsentChanges: (
      _: string,
      contacts: readonly RemoteContact[],
      blocked: readonly Did[],
    ) => ({
      contacts: [...contacts],
      blocked: [...blocked],
    }),
    reconcileRemoteSocial: vi.fn((_: readonly RemoteContact[], _blocked: readonly Did[]) => 0),
    pullContacts: vi.fn(async () => ({ edges: [edge] })),
    pullBlocks: vi.fn(async () => [PULLED]),
    loadRemarkPdk: vi.fn(async (): Promise<Uint8Array | null> => KEY),
    hydratePrivacyPrefs: vi.fn(async () => {}),
    refreshPrivacyPrefs: vi.fn(async () => {}),
    privacyPrefsLoadedFor: vi.fn(() => true),
    privacyPrefsOf: vi.fn(() => rules()),
  };
  return { ...createContactsSync(ports), ports, phone };
}

test.each([
  ['is opened', sealContactRemark(KEY, 'Annie', ANN), KEY, { remark: 'Annie', remarkAt: 9 }],
  ['that is gone is cleared', undefined, KEY, { remarkAt: 9 }],
  ['of somebody else stays out', sealContactRemark(KEY, 'Ben', ME), KEY, {}],
  ['that is damaged stays out', '?', KEY, {}],
  ['stays out without the key', sealContactRemark(KEY, 'Annie', ANN), null, {}],
])('a remark %s', async (_, sealed, key, fields) => {
  const { ports, restoreContactsFromStore } = setUp(sealed);
  ports.loadRemarkPdk.mockResolvedValue(key);
  await restoreContactsFromStore(ME, [GIVEN]);
  expect(ports.reconcileRemoteSocial.mock.calls).toEqual([
    [[{ did: ANN, state: 'single', ...fields }], [GIVEN]],
  ]);
});

test.each([
  ['anybody may write', rules(), 0],
  ['contacts may write, also those of another own device', rules('contacts'), 1],
  ['contacts may call', rules('anyone', 'contacts'), 1],
] as const)('before %s, what it takes is read', async (_, loaded, reads) => {
  const { ports, loadWhoMayWrite } = setUp();
  // The identity's privacy settings arrive only now. Until then, the defaults let everybody write.
  ports.hydratePrivacyPrefs.mockImplementation(async () => {
    ports.privacyPrefsOf.mockReturnValue(loaded);
  });
  await loadWhoMayWrite(ME, Promise.resolve());
  expect(ports.reconcileRemoteSocial).toHaveBeenCalledTimes(reads);
});

test('a start without a connection lets nobody in by the rules of others', async () => {
  const { ports, loadWhoMayWrite } = setUp();
  ports.privacyPrefsLoadedFor.mockReturnValue(false);
  let isOnline = false;
  ports.hydratePrivacyPrefs.mockImplementation(async () => {
    if (isOnline) ports.privacyPrefsOf.mockReturnValue(rules('contacts'));
  });
  const online = createDeferred<void>();
  const known = loadWhoMayWrite(ME, online.promise);
  await vi.waitFor(() => expect(ports.hydratePrivacyPrefs).toHaveBeenCalled());
  isOnline = true;
  online.resolve();
  await known;
  expect(ports.reconcileRemoteSocial).toHaveBeenCalledOnce();
});

test('lists that were overtaken by a change are read again', async () => {
  const { ports, phone, restoreContactsFromStore } = setUp();
  ports.loadRemarkPdk.mockImplementationOnce(async () => {
    phone.revision += 1;
    return KEY;
  });
  await restoreContactsFromStore(ME, Promise.resolve([GIVEN]));
  expect(ports.pullContacts).toHaveBeenCalledTimes(2);
  expect(ports.reconcileRemoteSocial.mock.calls.map(([, blocked]) => blocked)).toEqual([[PULLED]]);
});

test('nothing is changed for an identity that has left, or without both lists', async () => {
  const { ports, phone, restoreContactsFromStore } = setUp();
  ports.pullBlocks.mockRejectedValueOnce(new Error('offline'));
  await expect(restoreContactsFromStore(ME)).rejects.toThrow('offline');
  await restoreContactsFromStore(ME, [], async () => false);
  ports.pullBlocks.mockImplementationOnce(async () => {
    phone.loadedFor = ANN;
    return [];
  });
  await restoreContactsFromStore(ME);
  expect(ports.reconcileRemoteSocial).not.toHaveBeenCalled();
});

test('each notice gets a restore that began after it, and no more than needed', async () => {
  const { ports, refreshAfterContactChange, refreshContactsFromStore } = setUp();
  ports.pullContacts.mockRejectedValueOnce(new Error('offline'));
  const running = refreshContactsFromStore(ME).catch(() => {});
  await Promise.all([running, refreshAfterContactChange(ME), refreshAfterContactChange(ME)]);
  expect(ports.pullContacts).toHaveBeenCalledTimes(2);
  expect(ports.reconcileRemoteSocial).toHaveBeenCalledOnce();
});

test('a message waits if the user switches identities while the contacts are loaded', async () => {
  const { phone, ports, refreshBeforeRefusal } = setUp();
  ports.refreshPrivacyPrefs.mockImplementation(async () => {
    phone.loadedFor = ANN;
  });
  await expect(refreshBeforeRefusal(ME)).rejects.toMatchObject({ code: 'ERR_NETWORK' });
  // The next message shares the attempt.
  await expect(refreshBeforeRefusal(ME)).rejects.toMatchObject({ code: 'ERR_NETWORK' });
  phone.loadedFor = ME;
  await refreshBeforeRefusal(ME);
});

test('nobody is refused by an old list, and strangers can’t have it loaded all the time', async () => {
  vi.useFakeTimers();
  const { ports, refreshBeforeRefusal } = setUp();
  const outcomes: string[] = [];
  async function receive(storedAt?: number) {
    const refreshed = refreshBeforeRefusal(ME, storedAt);
    const outcome = refreshed.then(
      () => 'known',
      ({ code }) => code,
    );
    outcome.then((how) =>
      outcomes.push(`${how} by request ${ports.pullContacts.mock.calls.length}`),
    );
    await vi.advanceTimersByTimeAsync(0);
  }
  ports.pullContacts.mockRejectedValueOnce(new Error('offline'));
  const before = Date.now();
  for (const _ of ['first', 'second']) await receive();
  await vi.advanceTimersByTimeAsync(1000);
  for (const _ of ['first', 'second']) await receive();
  await vi.advanceTimersByTimeAsync(1000);
  await receive(before);
  expect(outcomes).toEqual([
    ...['ERR_NETWORK by request 1', 'ERR_NETWORK by request 1'],
    ...['known by request 2', 'known by request 2', 'known by request 2'],
  ]);

  for (const _ of ['first', 'second']) await receive();
  await vi.advanceTimersByTimeAsync(8000);
  expect(outcomes).toHaveLength(5);
  await vi.advanceTimersByTimeAsync(1000);
  expect(outcomes.slice(5)).toEqual(['known by request 3', 'known by request 3']);
  vi.useRealTimers();
});

test('whoever joins a restore gets the contacts, also when the one who began it has left', async () => {
  const { ports, restoreContactsFromStore } = setUp();
  // On a new device, the first restore is given up: saving the device's keys starts the identity's
  // services again, and with them a second restore.
  const first = restoreContactsFromStore(ME, [], async () => false);
  await Promise.all([first, restoreContactsFromStore(ME, [])]);
  expect(ports.reconcileRemoteSocial).toHaveBeenCalledOnce();
});
