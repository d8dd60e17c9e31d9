import { router, Stack } from 'expo-router';
import { type ComponentType, Fragment, useState } from 'react';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import GroupJoinScreen from '@/app/group-join';
import GroupNewScreen from '@/app/group-new';
import GroupNewMetaScreen from '@/app/group-new-meta';
import { createDeferred, type Deferred } from '@/lib/deferred';
import type { Did } from '@/lib/did';
import { submitGroupForm } from '@/services/groups/group-form';
import { addMembers } from '@/services/groups/group-ui-commands';
import * as inviteRequests from '@/services/groups/requests/group-invite-requests';
import { getGroup } from '@/services/groups/requests/group-requests';
import type { GroupRecord } from '@/services/groups/requests/group-types';
import { addGroupConversation } from '@/state/chats';
import { addContact } from '@/state/contacts';
import {
  clearGroupsInMemory,
  loadGroupsForDid,
  setGroupMembers,
  upsertMyGroup,
} from '@/state/groups';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { signIn } from './sign-in';

vi.mock('@/services/groups/group-form', () => ({ submitGroupForm: vi.fn() }));
vi.mock('@/services/groups/group-ui-commands', () => ({ addMembers: vi.fn() }));
vi.mock('@/services/groups/requests/group-requests', async (original) => ({
  ...(await original<object>()),
  getGroup: vi.fn(),
}));
vi.mock('@/services/groups/requests/group-invite-requests', () => {
  const names = 'getInviteExpiry getInviteToken joinGroup listJoinApplications putInviteToken';
  const others = 'resolveJoinApplication submitJoinApplication updateInviteExpiry';
  return Object.fromEntries(`${names} ${others}`.split(' ').map((name) => [name, vi.fn()]));
});

const [ME, BEN, CAT] = ['a', 'b', 'c'].map((digit) => newDid(digit)) as [Did, Did, Did];
const GROUP = '1'.repeat(32);
const Nothing = () => null;
let conversation = '';

beforeAll(async () => {
  await signIn(ME);
  addContact(BEN, 'Ben');
  addContact(CAT, 'Cat');
  conversation = addGroupConversation(GROUP, 'Sailors');
  upsertMyGroup({ groupId: GROUP, role: 'owner', joinedAt: 1 });
  const member = { groupId: GROUP, joinedEpoch: 0, status: 'active' } as const;
  setGroupMembers(GROUP, [
    { ...member, memberRef: ME, role: 'owner' },
    { ...member, memberRef: BEN, role: 'member' },
  ]);
});

beforeEach(() => void vi.clearAllMocks());

async function open(address: string, more: Record<string, ComponentType> = {}) {
  const routes = {
    // A stack keeps covered screens mounted, as the app does.
    './_layout.tsx': () => <Stack screenOptions={{ headerShown: false }} />,
    './group-new.tsx': GroupNewScreen,
    './group-new-meta.tsx': GroupNewMetaScreen,
    './group-join.tsx': GroupJoinScreen,
    './group/[id].tsx': Nothing,
    './elsewhere.tsx': Nothing,
    './index.tsx': Nothing,
    ...more,
  };
  const screen = await openRoutes(routes, address);
  const button = (name: string) => screen.getByRole('button', { name, exact: true });
  return { screen, button };
}

test('who is picked becomes a member, also when the first attempt fails', async () => {
  const { screen, button } = await open('/group-new');
  await expect.element(button('下一步')).toBeDisabled();
  await screen.getByRole('checkbox', { name: 'Cat' }).click();
  await screen.getByRole('textbox').fill('BEN');
  await expect.element(screen.getByRole('checkbox', { name: 'Cat' })).not.toBeInTheDocument();
  await screen.getByRole('checkbox', { name: 'Ben' }).click();
  await button('下一步').click();

  await expect.element(screen.getByText('将创建群聊，含你共 3 名成员')).toBeVisible();
  // The picture that appears if the group can't be created is loaded in advance, so that it also
  // shows offline.
  const isThere = ({ src, naturalWidth }: HTMLImageElement) =>
    src.includes('group-create-failed') && naturalWidth > 0;
  await expect.poll(() => [...document.images].some(isThere)).toBe(true);
  const name = screen.getByRole('textbox', { name: '群名称' });
  await name.fill('   ');
  await expect.element(button('创建')).toBeDisabled();
  await name.fill(' Sailors ');
  vi.mocked(submitGroupForm).mockRejectedValueOnce(new Error('offline'));
  vi.mocked(submitGroupForm).mockResolvedValueOnce('c7');
  await button('创建').click();
  await button('重试').click();
  await expect.poll(() => location.pathname).toBe('/group/c7');

  const [first, second] = vi.mocked(submitGroupForm).mock.calls.map(([form]) => form);
  expect(first).toMatchObject({ name: 'Sailors', memberDids: [CAT, BEN], ownerDid: ME });
  expect(second).toEqual(first);
  router.back();
  await expect.poll(() => location.pathname).toBe('/');
  expect(router.canGoBack()).toBe(false);
});

test('whoever leaves while a group is being made is asked, and can’t make it again', async () => {
  const { screen, button } = await open('/');
  router.push('/group-new');
  await screen.getByRole('checkbox', { name: 'Ben' }).click();
  await button('下一步').click();
  const creation = createDeferred<string>();
  vi.mocked(submitGroupForm).mockReturnValueOnce(creation.promise);
  await screen.getByRole('textbox', { name: '群名称' }).fill('Sailors');
  const isAsked = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(isAsked()).toBe(false);
  await button('创建').click();
  await expect.element(screen.getByText(/正在/)).toBeVisible();
  expect(isAsked()).toBe(true);

  router.back();
  await expect.poll(() => location.pathname).toBe('/');
  expect(router.canGoBack()).toBe(false);
  creation.resolve('c6');
  await expect.poll(isAsked).toBe(false);
});

test('a group that is made late opens over no other page', async () => {
  const { screen, button } = await open('/');
  router.push('/group-new-meta?priv=1');
  let finish = () => {};
  vi.mocked(submitGroupForm).mockReturnValueOnce(
    new Promise((resolve) => {
      finish = () => resolve('c8');
    }),
  );
  await screen.getByRole('textbox', { name: '群名称' }).fill('Quiet');
  await button('创建').click();
  router.push('/elsewhere');
  await expect.poll(() => location.pathname).toBe('/elsewhere');
  finish();
  // The page says for a second that the group is being created, so this waits a little longer.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(location.pathname).toBe('/elsewhere');
  router.back();
  await expect.poll(() => location.pathname).toBe('/group/c8');
});

test('whoever comes back to a locked app learns what became of their group', async () => {
  let lock = (_isLocked: boolean) => {};
  const { screen, button } = await open('/group-new-meta', {
    './_layout.tsx'() {
      const [isLocked, setLocked] = useState(false);
      lock = setLocked;
      return <Stack layout={({ children }) => <Fragment>{!isLocked && children}</Fragment>} />;
    },
  });
  async function createWhileLocked(): Promise<Deferred<string>> {
    const creation = createDeferred<string>();
    vi.mocked(submitGroupForm).mockReturnValueOnce(creation.promise);
    await screen.getByRole('textbox', { name: '群名称' }).fill('Sailors');
    await button('创建').click();
    await expect.element(screen.getByText(/正在/)).toBeVisible();
    lock(true);
    await expect.element(screen.getByText(/正在/)).not.toBeInTheDocument();
    return creation;
  }

  (await createWhileLocked()).reject(new Error('offline'));
  const notice = page.getByRole('alertdialog', { name: '群聊创建失败' });
  await expect.element(notice).toHaveTextContent('Sailors');
  await notice.getByRole('button', { name: '好' }).click();
  lock(false);

  (await createWhileLocked()).resolve('c9');
  await expect.poll(() => location.pathname).toBe('/group/c9');
});

test('only who is missing can be added, and a failure leaves them picked', async () => {
  const { screen, button } = await open(`/group-new?addTo=${conversation}`);
  await screen.getByRole('checkbox', { name: 'Cat' }).click();
  await expect.element(screen.getByRole('checkbox', { name: 'Ben' })).not.toBeInTheDocument();
  vi.mocked(addMembers).mockRejectedValueOnce(new Error('offline'));
  await button('添加').click();
  await expect.element(screen.getByText('操作失败，请重试')).toBeVisible();
  await expect.element(screen.getByRole('checkbox', { name: 'Cat' })).toBeChecked();
  await button('添加').click();
  await expect.poll(() => location.pathname).toBe('/');
  expect(addMembers).toHaveBeenLastCalledWith(GROUP, [CAT]);
});

test('whoever needs the owner applies once, and enters as soon as they are let in', async () => {
  const groupId = '2'.repeat(32);
  const found = { groupId, name: 'Climbers', ownerDid: BEN, inviteVer: 3, confirmJoin: true };
  const fromAnEarlierStay = addGroupConversation(groupId, 'Climbers');
  vi.mocked(getGroup).mockRejectedValueOnce(new Error('offline'));
  vi.mocked(getGroup).mockResolvedValue(found as GroupRecord);
  const { screen, button } = await open(`/group-join?gid=${groupId}&ver=3`);
  await button('加载失败 · 重试').click();
  await screen.getByRole('textbox', { name: '留言（选填）' }).fill(' Hi ');
  await button('申请加入').click();
  await expect.element(screen.getByText('待群主确认')).toBeVisible();
  expect(inviteRequests.submitJoinApplication).toHaveBeenCalledExactlyOnceWith(groupId, 3, 'Hi');
  upsertMyGroup({ groupId, role: 'member', joinedAt: 1 });
  await expect.poll(() => location.pathname).toBe(`/group/${fromAnEarlierStay}`);
  await screen.unmount();

  const late = await open(`/group-join?gid=${'3'.repeat(32)}&ver=2`);
  await expect.element(late.screen.getByText('邀请链接已失效')).toBeVisible();
});

test('a group can be made once the others are loaded', async () => {
  clearGroupsInMemory();
  const { screen, button } = await open('/group-new-meta?priv=1');
  await screen.getByRole('textbox').fill('Choir');
  await expect.element(button('创建')).toBeDisabled();
  await loadGroupsForDid(ME);
  await expect.element(button('创建')).toBeEnabled();
});
