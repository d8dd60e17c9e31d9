import { beforeEach, expect, test, vi } from 'vitest';
import type { Did } from '@/lib/did';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { encodePrivacyInvite } from '@/services/groups/privacy/privacy-invite-link';
import type { GroupRecord, PrivacyGroupRecord } from '@/services/groups/requests/group-types';
import { didNamed } from '../../../../test/did-named';
import { createGroupInviteJoin, type GroupInviteJoinPorts } from './create-group-invite-join';
import { existingInviteConversationWith } from './invite-membership';

const GID = 'ab'.repeat(16);
const GROUP = { name: 'Climbers', inviteVer: 3 };

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

function setUp() {
  const nothing = async () => {};
  const relayService = {
    onPrivacyGroupJoined: vi.fn(nothing),
    onGroupJoined: vi.fn(nothing),
    sendMyGroupsSyncNotice: vi.fn(nothing),
  };
  const ports = {
    relayService,
    joinGroupByInvite: vi.fn(async () => ({
      convId: 'c1',
      ownerDid: didNamed('owner'),
      role: 'owner' as const,
      joinedAt: 5,
    })),
    joinPrivacyByInvite: vi.fn(async () => ({ convId: 'c2', groupId: GID })),
    getGroup: vi.fn<GroupInviteJoinPorts['getGroup']>(async () => GROUP as GroupRecord),
    getPrivacyGroup: vi.fn<GroupInviteJoinPorts['getPrivacyGroup']>(
      async () => GROUP as PrivacyGroupRecord,
    ),
    upsertMyGroupRef: vi.fn(async () => ({ ok: true }) as const),
    markInviteCardUsed: vi.fn(nothing),
    setGroupAvatarRef: vi.fn(),
    showPreview: vi.fn(),
  };
  return { ports, relayService, ...createGroupInviteJoin(ports) };
}

const linkTo = (gid: string, ver = 3) =>
  encodePrivacyInvite({
    ...{ gid, ver, expiry: 0, name: 'From the link' },
    ...{ ownerSig: 'AA==', ownerAnon: 'cd'.repeat(32) },
  });

test.each([
  ['an old invite', { ver: 2 }, {}, 'invalid'],
  ['a current invite', { ver: 3 }, {}, 'preview'],
  ['a dissolved group', { ver: 3 }, { dissolved: true }, 'invalid'],
  ['a group whose owner decides', { ver: 3 }, { confirmJoin: true }, 'approval'],
])('%s', async (_, invitation, group, outcome) => {
  const { ports, prepareGroupInvite } = setUp();
  ports.getGroup.mockResolvedValue({ ...GROUP, ...group } as GroupRecord);
  expect(await prepareGroupInvite({ gid: GID, ...invitation })).toBe(outcome);
  expect(ports.showPreview).toHaveBeenCalledTimes(outcome === 'preview' ? 1 : 0);
});

test('whoever left in the meantime gets no preview', async () => {
  const { ports, prepareGroupInvite } = setUp();
  const isActive = vi.fn(() => false).mockReturnValueOnce(true);
  expect(await prepareGroupInvite({ gid: GID, ver: 3 }, { isActive })).toBe('cancelled');
  expect(ports.showPreview).not.toHaveBeenCalled();
});

test('a private group shows also when nobody answers, but only by its own link', async () => {
  const { ports, prepareGroupInvite, isInviteCardInvalid } = setUp();
  const other = { gid: GID, ver: 3, link: linkTo('ef'.repeat(16)) };
  expect(await prepareGroupInvite(other)).toBe('invalid');
  expect(ports.getPrivacyGroup).not.toHaveBeenCalled();

  ports.getPrivacyGroup.mockRejectedValueOnce(new Error('offline'));
  const own = { gid: GID, ver: 3, link: linkTo(GID) };
  expect(await prepareGroupInvite(own, { cardId: rowId('m') })).toBe('preview');
  const preview = { groupId: GID, name: 'From the link', cardId: 'm' };
  expect(ports.showPreview).toHaveBeenCalledWith(expect.objectContaining(preview));
  expect(await isInviteCardInvalid({ ...own, link: linkTo(GID, 2) })).toBe(true);
});

test('tells the other devices of a group only once they can find it', async () => {
  const { ports, relayService, completeGroupInviteJoin } = setUp();
  const request = { groupId: GID, ver: 3, cardId: rowId('m'), selfDid: didNamed('me') };
  ports.upsertMyGroupRef.mockRejectedValueOnce(new Error('offline'));
  expect(await completeGroupInviteJoin(request)).toBe('c1');
  expect(ports.markInviteCardUsed).toHaveBeenCalledWith(request.selfDid, 'm');
  expect(relayService.onGroupJoined).toHaveBeenCalledWith(GID, didNamed('owner'));
  const entry = expect.objectContaining({ role: 'owner', joinedAt: 5 });
  expect(ports.upsertMyGroupRef).toHaveBeenCalledWith(entry);
  await vi.waitFor(() => expect(console.warn).toHaveBeenCalled());
  expect(relayService.sendMyGroupsSyncNotice).not.toHaveBeenCalled();

  await completeGroupInviteJoin(request);
  await vi.waitFor(() => expect(relayService.sendMyGroupsSyncNotice).toHaveBeenCalledOnce());
  expect(await completeGroupInviteJoin({ ...request, link: linkTo(GID) })).toBe('c2');
  expect(relayService.onPrivacyGroupJoined).toHaveBeenCalledWith(GID);
});

test('members find their conversation, unless the group never came to this device', async () => {
  const ports = {
    authSnapshot: vi.fn(() => ({ did: didNamed('me'), gen: 1 })),
    checkGroupMember: vi.fn(async () => ({ isMember: true })),
    getGk: async () => null,
    amIStillMember: async () => true,
    getMyGroup: vi.fn((): object | undefined => ({})),
    conversationIdForGroup: () => undefined,
    addGroupConversation: vi.fn(() => 'new'),
  };
  const find = (did: Did, link?: string) =>
    existingInviteConversationWith(ports, { gid: GID, ver: 3, name: 'G', link }, did);
  expect(await find(didNamed('me'))).toBe('new');
  expect(await find(didNamed('me'), 'link')).toBeUndefined();
  ports.getMyGroup.mockReturnValueOnce(undefined);
  expect(await find(didNamed('me'))).toBeUndefined();
  await expect(find(didNamed('other'))).rejects.toThrow('ERR_SESSION_CHANGED');
  ports.authSnapshot.mockReturnValueOnce({ did: didNamed('me'), gen: 0 });
  await expect(find(didNamed('me'))).rejects.toThrow('ERR_SESSION_CHANGED');
});
