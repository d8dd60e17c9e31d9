import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { isUnaskedGroup } from '@/services/groups/normal/unasked-groups';
import type { MembershipVerdict, MyGroupIndexEntry } from '@/services/groups/requests/group-types';
import { deleteMyGroupRef, listMyGroups } from '@/services/groups/requests/my-group-requests';
import { listMyPrivacyGroups } from '@/services/groups/requests/my-privacy-group-requests';
import { createSocialRestore } from './create-social-restore';

vi.mock('@/services/groups/requests/my-group-requests', () => ({
  listMyGroups: vi.fn(),
  deleteMyGroupRef: vi.fn(async () => true),
}));
vi.mock('@/services/groups/requests/my-privacy-group-requests', () => ({
  listMyPrivacyGroups: vi.fn(async () => []),
}));

vi.mock('@/services/groups/requests/group-roster', () => ({
  cachedGroupMembers: (groupId: string) => [
    {
      memberRef: ME,
      role: 'member',
      source: groupId.includes('added') ? 'owner-add' : 'invite-v2',
    },
  ],
}));

const ME = canonicalDid('a'.repeat(32));
const entry = (groupId: string): MyGroupIndexEntry => ({
  ...{ groupId, role: 'member', joinedAt: 5, rev: '1' },
});
const nothing = async () => {};

beforeEach(() => {
  vi.clearAllMocks();
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

/** The ids begin with the store's answer about the membership. "lost" means that it gave none. */
function setUp(...ids: string[]) {
  vi.mocked(listMyGroups).mockResolvedValue(ids.map(entry));
  const held = new Set<string>();
  const shown = new Set<string>();
  const verdicts = { current: 'member', gone: 'gone', lost: 'unknown' } as const;
  const ports = {
    groups: {
      getMyGroup: (groupId: string) => (held.has(groupId) ? entry(groupId) : undefined),
      upsertMyGroup: ({ groupId }: { groupId: string }) => void held.add(groupId),
    },
    chats: {
      addGroupConversation: vi.fn((groupId: string) => {
        shown.add(groupId);
        return `chat with ${groupId}`;
      }),
      reviveConv: vi.fn(),
      appendSystemMessage: vi.fn(),
      removeGroupConversationIfEmpty: vi.fn(async () => true),
      getConversations: () =>
        Array.from(
          shown,
          (groupId) => ({ id: `chat with ${groupId}`, groupId, messages: [] }) as never,
        ),
      waitForLocalAccountData: async () => true,
    },
    relay: {
      refreshGroupSubs: vi.fn(),
      recoverRestoredGroupKeys: vi.fn(),
      pullGroupNow: vi.fn(nothing),
    },
    refreshGroupState: vi.fn(async (groupId: string): Promise<MembershipVerdict> => {
      const [kind] = groupId.split('-');
      return { verdict: verdicts[kind as keyof typeof verdicts], name: groupId };
    }),
    privacy: {
      verifyPrivacyMembership: vi.fn(),
      restorePrivacyKeys: vi.fn(async () => 'member' as const),
      refreshPrivacyGroupState: vi.fn(async () => false),
      restoreMyPrivacyGroups: vi.fn(listMyPrivacyGroups),
    },
    loadDeviceSession: vi.fn(async () => ({ did: ME }) as never),
    restoreContactsFromStore: vi.fn(nothing),
    hydrateMyProfileFromServer: vi.fn(nothing),
    hydratePrivacyPrefs: vi.fn(nothing),
  };
  const restore = createSocialRestore(ports);
  const options = { isCurrentAccount: async () => true, blockedSnapshot: Promise.resolve([]) };
  return { ...restore, ports, held, options };
}

test('a part that fails holds up nothing, and a switch of the identity ends the restore', async () => {
  const { ports, options, restoreSocialFromStore, retryRestore } = setUp();
  vi.mocked(listMyGroups).mockRejectedValue(new Error('offline'));
  ports.restoreContactsFromStore.mockRejectedValueOnce(new Error('offline'));
  await restoreSocialFromStore(ME, options);
  expect(ports.hydratePrivacyPrefs.mock.calls).toEqual([[ME]]);
  expect(ports.privacy.restoreMyPrivacyGroups).toHaveBeenCalledOnce();
  for (let pass = 0; pass < 2; pass += 1) await retryRestore(ME);
  expect(ports.restoreContactsFromStore).toHaveBeenCalledTimes(2);

  let isCurrent = true;
  ports.hydrateMyProfileFromServer.mockImplementation(async () => {
    isCurrent = false;
  });
  await restoreSocialFromStore(ME, { ...options, isCurrentAccount: async () => isCurrent });
  expect(ports.hydratePrivacyPrefs).toHaveBeenCalledOnce();
});

test('groups of the list come, those that are over go, and nobody guesses about the others', async () => {
  const { ports, options, held, restoreSocialFromStore } = setUp('current-1', 'gone-1', 'lost-1');
  await restoreSocialFromStore(ME, options);
  expect([...held]).toEqual(['current-1']);
  expect(ports.chats.addGroupConversation.mock.calls).toEqual([['current-1', 'current-1']]);
  expect(ports.relay.recoverRestoredGroupKeys).toHaveBeenCalledWith(['current-1']);
  expect(ports.chats.removeGroupConversationIfEmpty.mock.calls).toEqual([['gone-1']]);

  // For a month, a group that is gone stays in the identity's list. The store may be wrong, and
  // nothing else leads back to the group.
  expect(deleteMyGroupRef).not.toHaveBeenCalled();
  const later = Date.now() + 31 * 24 * 3_600_000;
  vi.spyOn(Date, 'now').mockReturnValue(later);
  await restoreSocialFromStore(ME, options);
  expect(vi.mocked(deleteMyGroupRef).mock.calls).toMatchObject([[{ groupId: 'gone-1' }]]);
});

test('a restore that new keys of the device end in the middle keeps no group from the next one', async () => {
  const { options, held, ports, restoreSocialFromStore } = setUp('current-4');
  const verify = ports.refreshGroupState.getMockImplementation();
  let asking = 0;
  let isFirstCurrent = true;
  // Like the real function: if a group is checked twice at once, only the first check learns
  // whether the user is still a member.
  ports.refreshGroupState.mockImplementation(async (groupId) => {
    asking += 1;
    const isAlone = asking === 1;
    await new Promise((resolve) => setTimeout(resolve, 5));
    asking -= 1;
    isFirstCurrent = false;
    return isAlone && verify ? verify(groupId) : { verdict: 'unknown' };
  });
  const first = { ...options, isCurrentAccount: async () => isFirstCurrent };
  await Promise.all([restoreSocialFromStore(ME, first), restoreSocialFromStore(ME, options)]);
  expect([...held]).toEqual(['current-4']);
});

test('a group that comes back can be seen before anybody writes in it', async () => {
  const { ports, options, restoreSocialFromStore } = setUp('current-3', 'gone-3');
  const keys = { signPub: 'aa', boxPub: 'bb' };
  vi.mocked(listMyPrivacyGroups).mockResolvedValueOnce([{ ...entry('private-3'), ...keys }]);
  ports.privacy.verifyPrivacyMembership.mockResolvedValueOnce({ verdict: 'member' });
  // The app may end at any write, and its next start leaves groups alone that are here already. So
  // each chat must have its line by then.
  const { upsertMyGroup } = ports.groups;
  const lines: unknown[][] = [];
  ports.groups.upsertMyGroup = (group) => {
    lines.push(ports.chats.appendSystemMessage.mock.lastCall ?? []);
    upsertMyGroup(group);
  };
  await restoreSocialFromStore(ME, options);
  expect(lines).toEqual(
    ['current-3', 'private-3'].map((groupId) => [
      `chat with ${groupId}`,
      expect.any(String),
      expect.any(Number),
    ]),
  );
});

test('a group to which somebody has added the user stays an unasked one on a new phone', async () => {
  const { options, restoreSocialFromStore } = setUp('current-added', 'current-joined');
  await restoreSocialFromStore(ME, options);
  expect(await isUnaskedGroup(ME, 'current-added')).toBe(true);
  expect(await isUnaskedGroup(ME, 'current-joined')).toBe(false);
});

test('what nobody can decide is tried again after ever longer breaks', async () => {
  const { ports, options, restoreSocialFromStore, retryRestore } = setUp('lost-1');
  await restoreSocialFromStore(ME, options);
  const attempts: number[] = [];
  for (let pass = 1; pass <= 70; pass += 1) {
    ports.refreshGroupState.mockClear();
    await retryRestore(ME);
    if (ports.refreshGroupState.mock.calls.length > 0) attempts.push(pass);
  }
  expect(attempts).toEqual([1, 3, 7, 15, 31, 61]);
});

test.each([
  ['normal', listMyGroups],
  ['private', listMyPrivacyGroups],
])('a list of %s groups that could not be read is read again', async (_kind, list) => {
  const { options, held, ...restore } = setUp('current-6');
  vi.mocked(list).mockRejectedValueOnce(new Error('overloaded'));
  await restore.restoreSocialFromStore(ME, options);
  vi.mocked(listMyGroups).mockClear().mockRejectedValueOnce(new Error('overloaded'));
  for (let pass = 0; pass < 3; pass += 1) await restore.retryRestore(ME);
  expect(listMyGroups).toHaveBeenCalledTimes(2);
  expect([...held]).toEqual(['current-6']);
});

test('groups that another own device came into show all since this one came to the identity', async () => {
  const { ports, options, restoreSocialFromStore, ...restore } = setUp('current-7');
  await restoreSocialFromStore(ME, options);
  const { deviceSince, groupVisibleFrom } = await import(
    '@/services/groups/device-store/group-visible-from'
  );
  const since = await deviceSince(ME);
  const later = (groupId: string) => ({ ...entry(groupId), joinedAt: since + 1 });
  vi.mocked(listMyGroups).mockClear().mockResolvedValue(['current-2', 'lost-2'].map(later));
  await new Promise((resolve) => setTimeout(resolve, 2));
  const first = restore.syncGroupsFromIndex(ME);
  await vi.waitFor(() => expect(listMyGroups).toHaveBeenCalledOnce());
  // The first sync has read the list of the user's groups. Only now the user joins "current-5".
  vi.mocked(listMyGroups).mockResolvedValue(['current-2', 'lost-2', 'current-5'].map(later));
  await Promise.all([first, restore.syncGroupsFromIndex(ME), restore.syncGroupsFromIndex(ME)]);
  expect(ports.relay.pullGroupNow.mock.calls).toEqual([['current-2'], ['current-5']]);

  ports.refreshGroupState.mockResolvedValueOnce({ verdict: 'member' });
  await restore.retryRestore(ME);
  const groups = ['current-7', 'current-2', 'current-5', 'lost-2'];
  expect(groups.map(groupVisibleFrom)).toEqual(groups.map(() => since));
  // The user joined "current-7" before this device's first sign-in, so its chat says that the
  // device shows messages from now on. The other chats say that the user has joined.
  expect(ports.chats.appendSystemMessage.mock.calls).toEqual([
    ['chat with current-7', '此设备从现在起显示群消息', since],
    ...groups.slice(1).map((group) => [`chat with ${group}`, '你加入了群聊', since + 1]),
  ]);
});
