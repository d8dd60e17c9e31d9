import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { getAccountDb, openAccountDb } from '@/state/db/account-db';
import { didNamed } from '../../../../test/did-named';
import * as table from './group-dao';
import { createGroupsStore } from './groups-store';

vi.spyOn(console, 'log').mockReturnValue();

const G = 'aa'.repeat(16);
const OTHER = 'bb'.repeat(16);

let identities = 0;
const newDid = () => canonicalDid(String(++identities).padStart(32, '0'));

/** Creates the store as after the app's start, with a real database. */
function start(replaced: Partial<typeof table> = {}) {
  const dao = { ...table, ...replaced };
  const write = vi.spyOn(dao, 'replaceGroupMembers');
  return { write, ...createGroupsStore({ openAccountDb, getAccountDb }, dao) };
}

const group = (groupId: string) =>
  ({ groupId, role: 'member', joinedAt: 1, muted: false }) as const;
const member = (name: string, rest: Partial<GroupMember> = {}): GroupMember => ({
  ...{
    groupId: G,
    memberRef: canonicalDid(name.padStart(32, '0')),
    role: 'member',
    joinedEpoch: 1,
    status: 'active',
  },
  ...rest,
});

test('groups and members are there after a restart', async () => {
  const did = newDid();
  const before = start();
  expect(before.isMyGroupsReady()).toBe(false);
  await before.loadGroupsForDid(did);
  expect(before.isMyGroupsReady()).toBe(true);
  before.upsertMyGroup(group(G));
  before.upsertMyGroup(group(OTHER));
  before.setGroupMembers(G, [member('a'), member('b')]);
  before.upsertGroupMember(member('c', { muteUntil: 5 }));
  before.removeGroupMember(G, member('a').memberRef);
  before.setGroupDissolved(OTHER, true);
  before.removeMyGroup(OTHER);

  const after = start();
  await after.loadGroupsForDid(did);
  expect(after.allMyGroups()).toEqual([group(G)]);
  expect(after.getGroupMembers(G)).toEqual([
    member('b', { muteUntil: 0 }),
    member('c', { muteUntil: 5 }),
  ]);
  expect(after.isGroupDissolved(OTHER)).toBe(true);
  after.upsertMyGroup(group(OTHER));
  expect(after.isGroupDissolved(OTHER)).toBe(false);

  await before.loadGroupsForDid(did);
  expect(before.getMyGroupIds()).toEqual([G, OTHER]);
  expect(before.isGroupDissolved(OTHER)).toBe(false);
  before.clearGroupsForDid(didNamed('somebody'));
  expect(before.isMyGroupsReady()).toBe(true);
  before.clearGroupsForDid(did);
  expect(before.allMyGroups()).toEqual([]);
});

test('a private group has its last known number of members as soon as it is there', async () => {
  const did = newDid();
  const before = start();
  await before.loadGroupsForDid(did);
  before.upsertMyGroup(group(G));
  before.upsertMyGroup(group(OTHER));
  expect(before.getPrivateCount(G)).toBe(1);
  before.setPrivateCount(G, 5);
  before.setPrivateCount('left', 3);

  const after = start();
  const shown = vi.fn();
  after.subscribeMyGroups(() => shown(after.isMyGroupsReady(), after.getPrivateCount(G)));
  await after.loadGroupsForDid(did);
  expect(shown.mock.calls).toEqual([
    [false, 0],
    [true, 5],
  ]);
  expect([OTHER, 'left'].map(after.getPrivateCount)).toEqual([1, 1]);
  after.setPrivateCount(G, 5);
  expect(shown).toHaveBeenCalledTimes(2);
  await after.loadGroupsForDid(newDid());
  after.upsertMyGroup(group(G));
  expect(after.getPrivateCount(G)).toBe(1);
});

test('what did not change stays the same object and costs nothing', async () => {
  const { write, ...store } = start();
  await store.loadGroupsForDid(newDid());
  const listener = vi.fn();
  store.subscribeMyGroups(listener);
  expect(store.getGroupMembers(G)).toBe(store.getGroupMembers(OTHER));

  const roster = [{}];
  const produce = vi.fn(() => [member('a'), member('b')]);
  store.setGroupMembers(G, produce, roster);
  const members = store.getGroupMembers(G);
  expect(store.hasGroupMembersSnapshot(G, roster)).toBe(true);
  store.setGroupMembers(G, produce, roster);
  store.setGroupMembers(G, [member('b', { muteUntil: 0 }), member('a')]);
  expect(store.getGroupMembers(G)).toBe(members);
  expect(produce).toHaveBeenCalledOnce();
  expect(write).toHaveBeenCalledOnce();

  store.setGroupRecovering(G, true);
  store.setGroupRecovering(G, true);
  store.setMuteAllUntil(G, 12.7);
  store.setMuteAllUntil(G, 12);
  expect(store.getMuteAllUntil(G)).toBe(12);
  store.setMuteAllUntil(G, -5);
  expect(store.getMuteAllUntil(G)).toBe(0);
  expect(listener).toHaveBeenCalledTimes(4);
});

test('members whose write failed are written with the next chance', async () => {
  const { write, ...store } = start({
    replaceGroupMembers: vi.fn(table.replaceGroupMembers).mockRejectedValueOnce(new Error('full')),
  });
  await store.loadGroupsForDid(newDid());
  // The warnings are caught only from here on, because a database that takes a second to open
  // warns, too.
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  store.setGroupMembers(G, [member('a')]);
  await vi.waitFor(() => expect(warn).toHaveBeenCalledOnce());
  store.setGroupMembers(G, [member('a')]);
  expect(write).toHaveBeenCalledTimes(2);
});

test('a load that comes too late changes nothing', async () => {
  const [slow, quick] = [newDid(), newDid()];
  const store = start();
  const first = store.loadGroupsForDid(slow);
  const second = store.loadGroupsForDid(quick);
  await first;
  expect(store.isMyGroupsReady()).toBe(false);
  await second;
  expect(store.isMyGroupsReady()).toBe(true);
});

test('a roster is replaced as a whole, by its differences', async () => {
  const db = await openAccountDb(newDid());
  await table.upsertMyGroup(db, group(G));
  const run = vi.spyOn(db, 'runAsync');
  const many = Array.from({ length: 250 }, (_, index) => member(`${index}`));
  await table.replaceGroupMembers(db, G, many);
  expect(run).toHaveBeenCalledTimes(3);
  await table.replaceGroupMembers(db, G, many);
  expect(run).toHaveBeenCalledTimes(3);

  const next = [member('1', { role: 'owner' }), ...many.slice(2)];
  await table.replaceGroupMembers(db, G, next);
  expect(run).toHaveBeenCalledTimes(5);
  const loaded = await table.loadMembers(db);
  expect(loaded).toHaveLength(249);
  expect(loaded.find(({ memberRef }) => memberRef === member('1').memberRef)?.role).toBe('owner');

  for (const wrong of [[member('a'), member('a')], [member('a', { groupId: OTHER })]]) {
    await expect(table.replaceGroupMembers(db, G, wrong)).rejects.toThrow('Invalid complete group');
  }
  run.mockResolvedValueOnce({ changes: 0 }).mockRejectedValueOnce(new Error('full'));
  await expect(table.replaceGroupMembers(db, G, [member('a')])).rejects.toThrow('full');
  expect(await table.loadMembers(db)).toHaveLength(249);
});
