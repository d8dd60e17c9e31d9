import { router, Stack } from 'expo-router';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import GroupApprovalsScreen from '@/app/group-approvals';
import GroupInfoScreen from '@/app/group-info';
import GroupMembersScreen from '@/app/group-members';
import GroupMuteScreen from '@/app/group-mute';
import GroupMutePickScreen from '@/app/group-mute-pick';
import GroupRenameScreen from '@/app/group-rename';
import type { Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { PERMANENT_UNTIL } from '@/services/groups/device-store/group-mute-rules';
import * as inviteRequests from '@/services/groups/requests/group-invite-requests';
import * as requests from '@/services/groups/requests/group-requests';
import type { GroupRecord, MyGroupRef } from '@/services/groups/requests/group-types';
import { addContact } from '@/state/contacts';
import { removeMyGroup, setGroupMembers } from '@/state/groups';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { addOwnGroup } from './own-group';
import { signIn } from './sign-in';

vi.mock('@/services/groups/requests/group-requests', async (original) => ({
  ...(await original<typeof requests>()),
  getGroup: vi.fn(async () => null),
  updateGroup: vi.fn(),
  setGroupMute: vi.fn(async () => {}),
  updateMembership: vi.fn(async () => ({ updatedEpoch: 1 })),
}));

vi.mock('@/services/groups/requests/group-invite-requests', async (original) => ({
  ...(await original<typeof inviteRequests>()),
  listJoinApplications: vi.fn(async () => []),
  resolveJoinApplication: vi.fn(),
}));

const [ME, BEN, CAT] = ['a', 'b', 'c'].map((digit) => newDid(digit)) as [Did, Did, Did];
const Nothing = () => null;

beforeAll(async () => {
  await signIn(ME);
  addContact(BEN, 'Ben');
  addContact(CAT, 'Cat');
});

beforeEach(() => void vi.clearAllMocks());

interface Options {
  role?: MyGroupRef['role'];
  /**
   * The conversation id in the page's address. By default, that of the group that `open` creates.
   */
  of?: string;
  /** Keeps the pages below the front one mounted, as the app does. */
  isStack?: boolean;
}

async function open(page: string, { role = 'owner', of, isStack }: Options = {}) {
  const { id, groupId } = addOwnGroup(role);
  const member = { groupId, joinedEpoch: 0, status: 'active' } as const;
  setGroupMembers(groupId, [
    { ...member, memberRef: BEN, role: role === 'owner' ? 'member' : 'owner' },
    { ...member, memberRef: ME, role },
    { ...member, memberRef: CAT, role: 'member' },
  ]);
  const routes = {
    './group-approvals.tsx': GroupApprovalsScreen,
    './group-info.tsx': GroupInfoScreen,
    './group-members.tsx': GroupMembersScreen,
    './group-mute.tsx': GroupMuteScreen,
    './group-mute-pick.tsx': GroupMutePickScreen,
    './group-rename.tsx': GroupRenameScreen,
    './group-manage.tsx': Nothing,
    './index.tsx': Nothing,
    ...(isStack && { './_layout.tsx': Stack }),
  };
  const screen = await openRoutes(routes, `/${page}?id=${of ?? id}`);
  const button = (name: string | RegExp) => screen.getByRole('button', { name, exact: true });
  return { id, groupId, screen, button };
}

test('who is no longer in a group can still read what it is', async () => {
  const { groupId, screen, button } = await open('group-info', { role: 'member' });
  await expect.element(button('3 名成员')).toBeVisible();
  await expect.element(button('编辑')).not.toBeInTheDocument();
  removeMyGroup(groupId);
  await expect.element(button('3 名成员')).not.toBeInTheDocument();
  await expect.element(button('更多')).not.toBeInTheDocument();
  await expect.element(screen.getByText('未设置', { exact: true })).toBeVisible();
});

test('the owner removes somebody, and nobody else can', async () => {
  const { groupId, screen, button } = await open('group-members');
  await button(/群主/).click({ button: 'right' });
  await expect.element(button('移出群聊')).not.toBeInTheDocument();
  await button('Cat').click({ button: 'right' });
  await button('移出群聊').click();
  await expect.element(screen.getByText('将 Cat 移出群聊？')).toBeVisible();
  await button('移出群聊').click();
  await expect.element(button('Cat')).not.toBeInTheDocument();
  expect(requests.updateMembership).toHaveBeenCalledExactlyOnceWith(groupId, CAT, 'remove');
  await screen.unmount();

  const other = await open('group-members', { role: 'member' });
  await other.screen.getByRole('textbox', { name: '搜索成员' }).fill('cat');
  await expect.element(other.button('Ben，群主')).not.toBeInTheDocument();
  await other.button('Cat').click({ button: 'right' });
  await expect.element(other.button('移出群聊')).not.toBeInTheDocument();
});

test('a mute lasts as long as was chosen, and can be lifted', async () => {
  const { groupId, screen, button } = await open('group-mute');
  const everybody = screen.getByRole('switch', { name: '全员禁言' });
  await everybody.click();
  await button('取消').click();
  expect(requests.setGroupMute).not.toHaveBeenCalled();
  await everybody.click();
  await button('确定').click();
  await expect.element(everybody).toBeChecked();
  expect(requests.setGroupMute).toHaveBeenLastCalledWith(groupId, null, PERMANENT_UNTIL);

  await button('添加禁言成员').click();
  await screen.getByRole('textbox', { name: '搜索成员' }).fill('cat');
  await expect.element(screen.getByRole('checkbox', { name: 'Ben' })).not.toBeInTheDocument();
  await screen.getByRole('checkbox', { name: 'Cat' }).click();
  await button('继续').click();
  await expect.element(screen.getByText('禁言时长 · Cat')).toBeVisible();
  await button('永久').click();
  await expect.element(screen.getByText('永久禁言')).toBeVisible();
  await button('解除 Cat').click();
  await expect.element(screen.getByText('暂无被禁言成员')).toBeVisible();
  expect(requests.setGroupMute).toHaveBeenLastCalledWith(groupId, CAT, 0);
});

test('who could not be muted stays chosen for another try', async () => {
  const { screen, button } = await open('group-mute-pick');
  for (const name of ['Ben', 'Cat']) await screen.getByRole('checkbox', { name }).click();
  await button('继续').click();
  vi.mocked(requests.setGroupMute)
    .mockResolvedValueOnce({ ok: true })
    .mockRejectedValueOnce(new Error('503'));
  await button('永久').click();
  await expect.element(screen.getByText('操作失败，请重试')).toBeVisible();
  await expect.element(screen.getByRole('checkbox', { name: 'Ben' })).not.toBeInTheDocument();
  await button('继续').click();
  await expect.element(screen.getByText('禁言时长 · Cat')).toBeVisible();
  await button('永久').click();
  await expect.poll(() => location.pathname).toBe('/');
});

test('without an answer of the store nobody is told that no one wants to join', async () => {
  vi.mocked(inviteRequests.listJoinApplications).mockRejectedValueOnce(new Error('offline'));
  const { screen, button } = await open('group-approvals');
  await button('加载失败 · 重试').click();
  await expect.element(screen.getByText('没有入群请求')).toBeVisible();
});

test('who waits for an answer that can not be given is told why, and goes once there was one', async () => {
  const waiting = { groupId: '', applicantDid: BEN };
  vi.mocked(inviteRequests.listJoinApplications).mockResolvedValueOnce([waiting]);
  const { screen, button } = await open('group-approvals');
  vi.mocked(inviteRequests.resolveJoinApplication)
    .mockRejectedValueOnce(new CodedError('ERR_GROUP_FULL'))
    .mockRejectedValueOnce(new CodedError('ERR_NO_APPLICATION'));
  await button('通过 Ben 的入群申请').click();
  await expect.element(screen.getByText('群成员已满')).toBeVisible();
  await button('通过 Ben 的入群申请').click();
  await expect.element(screen.getByText('没有入群请求')).toBeVisible();
});

test('who asked before everybody could join is still shown to the owner', async () => {
  const group = { groupId: '', ownerDid: ME, name: 'Sailors', keyEpoch: 0, metaVersion: 1 };
  vi.mocked(requests.getGroup).mockResolvedValue(group as GroupRecord);
  vi.mocked(inviteRequests.listJoinApplications).mockResolvedValueOnce([
    { groupId: '', applicantDid: BEN },
  ]);
  const { button } = await open('group-info');
  await expect.element(button(/加入请求/)).toBeVisible();
  vi.mocked(requests.getGroup).mockResolvedValue(null);
});

test('who asks for the requests of a group that is not there does not wait for ever', async () => {
  const { screen } = await open('group-approvals', { of: 'none' });
  await expect.element(screen.getByText('群组不存在')).toBeVisible();
});

test('a name that could not be stored stays in its field', async () => {
  const { screen, button } = await open('group-rename');
  const field = screen.getByRole('textbox', { name: '群名称' });
  for (const typed of ['  Sailors ', '@']) {
    await field.fill(typed);
    await expect.element(button('完成')).toBeDisabled();
  }
  await field.fill('Pirates');
  const offline = new CodedError('ERR_NETWORK', 'offline');
  vi.mocked(requests.updateGroup).mockRejectedValueOnce(offline);
  await button('完成').click();
  await expect.element(screen.getByText('网络错误，请重试')).toBeVisible();
  await expect.element(field).toHaveValue('Pirates');
  await button('完成').click();
  await expect.poll(() => location.pathname).toBe('/');
});

test('a name that is stored late closes its own page, and no other', async () => {
  const { id, screen, button } = await open('group-rename', { isStack: true });
  let store = () => {};
  vi.mocked(requests.updateGroup).mockReturnValueOnce(
    new Promise((resolve) => {
      store = () => resolve({ ok: true });
    }),
  );
  await screen.getByRole('textbox', { name: '群名称' }).fill('Pirates');
  await button('完成').click();
  router.push({ pathname: '/group-info', params: { id } });
  await expect.element(button('更多')).toBeVisible();
  store();
  await expect.element(screen.getByRole('heading', { name: 'Pirates' })).toBeVisible();
  expect(location.pathname).toBe('/group-info');
  router.back();
  await expect.poll(() => location.pathname).toBe('/');
});
