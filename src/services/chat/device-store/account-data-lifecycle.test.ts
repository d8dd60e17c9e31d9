import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { type AccountDataPorts, createAccountDataLifecycle } from './account-data-lifecycle';

const ANN = canonicalDid('a'.repeat(32));
const BEN = canonicalDid('b'.repeat(32));
const warn = vi.spyOn(console, 'warn').mockReturnValue();

/** `calls` lists every call of a port, such as "contacts.load did:zq:…". */
function setUp() {
  const calls: string[] = [];
  const memory = { owner: null as string | null, isReady: true };
  const groupsLoad = vi.fn(async () => {});
  const close = vi.fn(async () => {});
  const store = (name: string, own: object = {}) =>
    new Proxy(own, {
      get: (_, operation) => (did?: string) => {
        calls.push(
          [`${name}.${String(operation)}`, did].filter((part) => part !== undefined).join(' '),
        );
        return Reflect.get(own, operation)?.(did);
      },
    });
  const ports = {
    messages: store('messages', {
      ownerDid: () => memory.owner,
      isLoaded: () => true,
      load: async (owner: string) => void Object.assign(memory, { owner }),
      clear: () => void Object.assign(memory, { owner: null }),
      afterAccountLoaded: async () => {},
    }),
    groups: store('groups', {
      load: groupsLoad,
      isReady: () => memory.isReady,
      listForAccount: async () => [{ groupId: 'g', role: 'owner' }],
    }),
    database: store('database', { close }),
    ...Object.fromEntries(
      ['groupAvatars', 'avatarDisplay', 'contacts', 'preferences', 'profile'].map((name) => [
        name,
        store(name),
      ]),
    ),
  } as unknown as AccountDataPorts;
  const changes = () => {
    const made = calls.filter((call) => !/ownerDid|isLoaded|isReady/.test(call));
    calls.length = 0;
    return made;
  };
  return { ...createAccountDataLifecycle(ports), changes, memory, groupsLoad, close };
}

const loaded = (did: string) => [
  `groupAvatars.load ${did.slice(7)}`,
  `contacts.load ${did}`,
  `groups.load ${did}`,
  `messages.afterAccountLoaded ${did}`,
  `profile.load ${did}`,
];

test('a sign-in loads everything, but no chats that are there; a start loads them anew', async () => {
  const { loadAccountData, restoreAccountData, waitForLocalAccountData, changes, memory } = setUp();
  loadAccountData(ANN);
  expect(changes()).toEqual(['messages.stopOutbox', `messages.load ${ANN}`, ...loaded(ANN)]);
  expect(await waitForLocalAccountData(ANN)).toBe(true);
  expect(await waitForLocalAccountData(BEN)).toBe(false);
  loadAccountData(ANN);
  expect(changes()).toEqual(loaded(ANN));
  restoreAccountData(ANN);
  expect(changes()).toEqual([`messages.load ${ANN}`, ...loaded(ANN)]);
  memory.isReady = false;
  expect(await waitForLocalAccountData(ANN)).toBe(false);
});

test('a sign-out empties memory, even if the database does not close', async () => {
  const { clearSessionState, loadAccountData, waitForLocalAccountData, changes, close } = setUp();
  loadAccountData(ANN);
  changes();
  close.mockRejectedValue(new Error('busy'));
  clearSessionState();
  expect(changes()).toEqual([
    'messages.stopOutbox',
    'messages.clear',
    'groupAvatars.load ',
    'avatarDisplay.clear',
    'contacts.clear',
    'groups.clear',
    'preferences.clear',
    'profile.load ',
    'database.close',
  ]);
  await vi.waitFor(() =>
    expect(warn.mock.lastCall).toEqual([
      '[account-data] closeAccountDb failed during logout',
      { message: 'busy' },
    ]),
  );
  expect(await waitForLocalAccountData(ANN)).toBe(false);
});

test('other ends leave the database to those who delete it', async () => {
  const data = setUp();
  data.clearRevokedSessionState();
  data.clearCurrentSessionState();
  const chats = ['messages.stopOutbox', 'messages.clear', 'preferences.clear'];
  expect(data.changes()).toEqual([...chats, 'avatarDisplay.clear', ...chats]);
  data.clearAccountScopedMemory(ANN);
  expect(data.changes()).toEqual([
    `groupAvatars.clearForDid ${'a'.repeat(32)}`,
    `contacts.clearForDid ${ANN}`,
    `groups.clearForDid ${ANN}`,
    `profile.clearForDid ${ANN}`,
  ]);
  expect(await data.listGroupIds(ANN)).toEqual(['g']);
});

test('whoever waits for the data learns that the groups are missing', async () => {
  const { loadAccountData, localAccountDataLoad, waitForLocalAccountData, groupsLoad } = setUp();
  groupsLoad.mockRejectedValue(new Error('groups'));
  loadAccountData(ANN);
  await expect(waitForLocalAccountData(ANN)).rejects.toThrow('groups');
  await expect(localAccountDataLoad()).rejects.toThrow('groups');
});
