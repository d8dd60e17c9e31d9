import { beforeEach, expect, test, vi } from 'vitest';
import { type RenderResult, render } from 'vitest-browser-react';
import { usePrivacyKick } from '@/components/groups/hooks/use-privacy-kick';
import { LONG_FAILURE } from '@/hooks/use-toast';
import { CodedError } from '@/lib/errors';
import { PrivacyKickSheet } from './privacy-kick-sheet';

const member = { signPub: 'c'.repeat(64), pseudonym: 'gblpk' };
const groups = vi.hoisted(() => ({ removePrivateMember: vi.fn() }));
vi.mock('@/services/groups/group-ui-commands', () => groups);
const count = vi.hoisted(() => ({ refreshPrivacyMemberCount: vi.fn() }));
vi.mock('@/state/privacy-member-count', () => count);
const page = vi.hoisted(() => ({ isFocused: vi.fn() }));
vi.mock('expo-router', () => ({ useNavigation: () => page }));
vi.mock('@/components/avatar/avatar', () => ({ Avatar: () => null }));
vi.mock('react-native-safe-area-context', () => ({ useSafeAreaInsets: () => ({ bottom: 0 }) }));

beforeEach(() => {
  vi.resetAllMocks();
  page.isFocused.mockReturnValue(true);
  vi.spyOn(console, 'warn').mockReturnValue();
});

const showToast = vi.fn();

function Owner() {
  const kick = usePrivacyKick('group', 'Masks', showToast);
  return (
    <>
      <button aria-label="gblpk" type="button" onClick={() => kick.ask(member)} />
      <PrivacyKickSheet target={kick.target} onConfirm={kick.doKick} onClose={kick.close} />
    </>
  );
}

async function askToRemove() {
  const screen = await render(<Owner />);
  await screen.getByRole('button', { name: 'gblpk' }).click();
  await screen.getByRole('button', { name: '将 gblpk 移出群聊' }).click();
  await expect.element(screen.getByText('将 gblpk 移出群聊？')).toBeVisible();
  return screen;
}

test.each([
  [
    'a member is removed, and the others counted',
    () => Promise.resolve(),
    ['已将 gblpk 移出群聊'],
    1,
  ],
  [
    'a removal that fails says so',
    () => Promise.reject(new Error('offline')),
    ['移出失败,请重试', LONG_FAILURE],
    0,
  ],
  [
    'a removal that has only ended the link says so',
    () => Promise.reject(new CodedError('ERR_ONLY_LINK_ENDED')),
    ['移出失败，请重试。原邀请链接已失效。', LONG_FAILURE],
    0,
  ],
])('%s', async (_name, remove, toast, counts) => {
  groups.removePrivateMember.mockImplementation(remove);
  const screen = await askToRemove();
  await screen.getByRole('button', { name: '移出群聊' }).click();
  await expect.poll(() => showToast.mock.calls).toEqual([toast]);
  const group = expect.objectContaining({ groupId: 'group', name: 'Masks' });
  expect(groups.removePrivateMember.mock.calls).toEqual([[group, member.signPub]]);
  expect(count.refreshPrivacyMemberCount).toHaveBeenCalledTimes(counts);
  await expect.element(screen.getByText('将 gblpk 移出群聊？')).not.toBeInTheDocument();
});

test.each<[string, (screen: RenderResult) => unknown]>([
  ['whoever has left the page', () => page.isFocused.mockReturnValue(false)],
  ['whoever comes back to a locked app', (screen) => screen.unmount()],
])('%s learns of a failure all the same', async (_name, leave) => {
  const screen = await askToRemove();
  groups.removePrivateMember.mockImplementation(async () => {
    await leave(screen);
    throw new Error('offline');
  });
  await screen.getByRole('button', { name: '移出群聊' }).click();
  const dialog = screen.getByRole('alertdialog', { name: '移出群聊' });
  await expect.element(dialog).toHaveTextContent('移出失败,请重试');
  await screen.getByRole('button', { name: '好' }).click();
});

test('whoever cancels the question is done with it', async () => {
  const screen = await askToRemove();
  await screen.getByRole('button', { name: '取消' }).click();
  await expect.element(screen.getByText('将 gblpk 移出群聊？')).not.toBeInTheDocument();
  expect(screen.getByRole('button', { name: '取消' }).query()).toBeNull();
  expect(groups.removePrivateMember).not.toHaveBeenCalled();
});
