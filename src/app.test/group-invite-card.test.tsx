import { router, Slot } from 'expo-router';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { GroupJoinPreviewHost } from '@/components/groups/group-join-preview-host';
import { GroupInviteCard } from '@/components/message/group-invite-card';
import type { InviteCardOptions } from '@/components/message/use-invite-card';
import { CodedError } from '@/lib/errors';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { showGroupInvitePreview } from '@/state/group-invite-preview';
import { removeMyGroup, setGroupMembers, upsertMyGroup } from '@/state/groups';
import { hydrateInviteCardUsed, submitInviteApplication } from '@/state/invite-cards';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { signIn } from './sign-in';

const ME = newDid('a');
const BEN = newDid('b');
const GROUP = 'a'.repeat(32);

const { joining, showAlert } = vi.hoisted(() => ({
  joining: {
    completeGroupInviteJoin: vi.fn(),
    existingInviteConversation: vi.fn(),
    isInviteCardInvalid: vi.fn(),
    prepareGroupInviteCard: vi.fn(),
  },
  showAlert: vi.fn(),
}));
vi.mock('@/services/groups/invites/group-invite-join', () => joining);
vi.mock('@/platform/alert', () => ({ showAlert }));

beforeAll(async () => {
  await signIn(ME);
  await hydrateInviteCardUsed(ME);
});

beforeEach(() => {
  vi.resetAllMocks();
  joining.isInviteCardInvalid.mockResolvedValue(false);
});

let cards = 0;

function show(options: Partial<InviteCardOptions> = {}) {
  cards += 1;
  const payload = { gid: GROUP, ver: 3, name: 'Sailors', count: 2 };
  const card = { payload, mine: false, msgId: rowId(`card:${cards}`), ...options };
  const routes = {
    './index.tsx': () => <GroupInviteCard {...card} />,
    './group/[id].tsx': () => null,
    './group-join.tsx': () => null,
  };
  return openRoutes(routes, '/');
}

const offline = new Error('offline');
const gone = new CodedError('ERR_GROUP_DISSOLVED');

test.each([
  ['leads members to the group', { member: 'c1' }, '/group/c1'],
  ['shows the group to others', { outcome: 'preview' }, '/'],
  ['lets people apply', { outcome: 'approval' }, `/group-join?gid=${GROUP}&ver=3&card=card`],
  ['leaves to the next page what it can’t find out', {}, '/group-join?gid'],
])('%s', async (_name, { member, outcome }: { member?: string; outcome?: string }, address) => {
  joining.existingInviteConversation.mockResolvedValue(member);
  if (outcome) joining.prepareGroupInviteCard.mockResolvedValue(outcome);
  else joining.prepareGroupInviteCard.mockRejectedValue(offline);
  const screen = await show();
  await screen.getByRole('button', { name: '加入群聊' }).click();
  await expect.poll(() => location.pathname + location.search).toContain(address);
});

test('says that the invitation has expired, on its own or after a tap', async () => {
  joining.isInviteCardInvalid.mockResolvedValue(true);
  const sent = await show({ mine: true });
  await expect.element(sent.getByText('邀请已失效')).toBeVisible();
  await sent.unmount();

  joining.isInviteCardInvalid.mockResolvedValue(false);
  joining.existingInviteConversation.mockRejectedValueOnce(gone);
  const received = await show();
  await received.getByRole('button', { name: '加入群聊' }).click();
  await received.getByRole('button', { name: '邀请已失效' }).click();
  expect(joining.existingInviteConversation).toHaveBeenCalledTimes(2);
  expect(joining.prepareGroupInviteCard).not.toHaveBeenCalled();
});

test.each([
  ['offline', offline, 1],
  ['after a change of identity', new CodedError('ERR_SESSION_CHANGED'), 0],
])('doesn’t join blindly %s', async (_name, error, alerts) => {
  joining.existingInviteConversation.mockRejectedValue(error);
  const screen = await show();
  await screen.getByRole('button', { name: '加入群聊' }).click();
  await expect.element(screen.getByRole('button', { name: '加入群聊' })).toBeEnabled();
  expect(showAlert).toHaveBeenCalledTimes(alerts);
  expect(joining.prepareGroupInviteCard).not.toHaveBeenCalled();
});

test('a group that lets the user in late opens over no other page', async () => {
  let enter = () => {};
  joining.completeGroupInviteJoin.mockReturnValueOnce(
    new Promise((resolve) => {
      enter = () => resolve('c1');
    }),
  );
  const routes = {
    './_layout.tsx': () => (
      <>
        <Slot />
        <GroupJoinPreviewHost />
      </>
    ),
    './index.tsx': () => null,
    './elsewhere.tsx': () => null,
    './group/[id].tsx': () => null,
  };
  const screen = await openRoutes(routes, '/');
  showGroupInvitePreview({ groupId: GROUP, name: 'Sailors', ver: 3 });
  await screen.getByRole('button', { name: '加入群聊' }).click();
  router.push('/elsewhere');
  await expect.element(screen.getByText('Sailors')).not.toBeInTheDocument();
  enter();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(location.pathname).toBe('/elsewhere');
});

test('a sent card tells when the other one has joined', async () => {
  const screen = await show({ mine: true, peerDid: BEN });
  await expect.element(screen.getByText('已发送邀请 · 等待加入')).toBeVisible();
  setGroupMembers(GROUP, [
    { groupId: GROUP, memberRef: BEN, role: 'member', joinedEpoch: 0, status: 'active' },
  ]);
  await expect.element(screen.getByText('对方已加入群聊')).toBeVisible();
});

test('whoever was let in by the owner has joined, also after leaving the group', async () => {
  const screen = await show({ msgId: rowId('card:asked') });
  await submitInviteApplication(ME, GROUP, rowId('card:asked'), async () => {});
  await expect.element(screen.getByText('待群主确认')).toBeVisible();
  upsertMyGroup({ groupId: GROUP, role: 'member', joinedAt: 1 });
  await expect.element(screen.getByText('✓ 已加入群聊')).toBeVisible();
  removeMyGroup(GROUP);
  await expect.element(screen.getByText('✓ 已加入群聊')).toBeVisible();
});
