import { Stack } from 'expo-router';
import { beforeAll, expect, test } from 'vitest';
import GroupAnnouncementScreen from '@/app/group-announcement';
import GroupAnnouncementEditScreen from '@/app/group-announcement-edit';
import { builtinAvatarFor } from '@/components/avatar/builtin-avatar-uri';
import { didHex } from '@/lib/did';
import {
  getAnnouncementBannerId,
  hydrateAnnouncementSeen,
  setAnnouncement,
} from '@/services/groups/announcements/announcement-state';
import { putGroupKey } from '@/services/groups/keys/group-keyring';
import type { MyGroupRef } from '@/services/groups/requests/group-types';
import { addContact } from '@/state/contacts';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { addOwnGroup } from './own-group';
import { signIn } from './sign-in';

const ME = newDid('a');
const BEN = newDid('b');
/** A stack keeps the page below the editor mounted, as the app does. */
const Layout = () => <Stack screenOptions={{ headerShown: false }} />;

beforeAll(async () => {
  await signIn(ME);
  addContact(BEN, 'Benjamin');
});

/** There is no network in this test, so the pages show what is stored on the phone. */
async function setUp(role: MyGroupRef['role'], text?: string) {
  const { id, groupId } = addOwnGroup(role);
  await hydrateAnnouncementSeen(ME, groupId);
  const announce = (text: string) => {
    const plain = { text, by: didHex(BEN), at: Date.now() };
    setAnnouncement(groupId, { hasEnc: true, plain, metaVersion: 1 }, ME);
  };
  if (text) announce(text);
  const open = (path: string) =>
    openRoutes(
      {
        './_layout.tsx': Layout,
        './group-announcement.tsx': GroupAnnouncementScreen,
        './group-announcement-edit.tsx': GroupAnnouncementEditScreen,
      },
      `${path}?id=${id}`,
    );
  return { groupId, open, announce };
}

test('whoever reads an announcement is told of it no more', async () => {
  const { groupId, open } = await setUp('member', 'We sail at nine');
  expect(getAnnouncementBannerId(ME, groupId)).not.toBeNull();
  const screen = await open('/group-announcement');
  await expect.element(screen.getByText('We sail at nine')).toBeVisible();
  await expect.element(screen.getByText('群主 Benjamin · 刚刚发布')).toBeVisible();
  const picture = `data:image/svg+xml,${encodeURIComponent(builtinAvatarFor(BEN).xml)}`;
  expect([...screen.container.querySelectorAll('img')].map(({ src }) => src)).toContain(picture);
  await expect.poll(() => getAnnouncementBannerId(ME, groupId)).toBeNull();
  expect(screen.getByRole('button', { name: '编辑' }).query()).toBeNull();
});

test('without a network nobody is told that there is none', async () => {
  const { groupId, open } = await setUp('owner');
  const screen = await open('/group-announcement');
  const retry = screen.getByRole('button', { name: '加载失败 · 重试' });
  await retry.click();
  await expect.element(retry).toBeVisible();
  expect(screen.getByText('还没有群公告').query()).toBeNull();
  setAnnouncement(groupId, { hasEnc: false, plain: null, metaVersion: 0 }, ME);
  await expect.element(screen.getByText('还没有群公告')).toBeVisible();
});

test('only the owner can write it', async () => {
  const { open } = await setUp('member');
  const screen = await open('/group-announcement-edit');
  await expect.element(screen.getByText('只有群主可以编辑群公告')).toBeVisible();
});

test('a text that arrives while the owner begins to write isn’t taken for deleted', async () => {
  const { groupId, open, announce } = await setUp('owner');
  const screen = await open('/group-announcement');
  await screen.getByRole('button', { name: '编辑' }).click();
  const field = screen.getByRole('textbox', { name: '群公告' });
  await expect.element(field).toHaveValue('');
  announce('We sail at nine');
  await expect.element(field).toHaveValue('We sail at nine');
  await expect.element(screen.getByRole('button', { name: '完成' })).toBeDisabled();

  expect(getAnnouncementBannerId(ME, groupId)).not.toBeNull();
  await screen.getByRole('button', { name: '取消' }).click();
  await expect.poll(() => getAnnouncementBannerId(ME, groupId)).toBeNull();
});

test('a text that can’t be saved stays, and the page says why', async () => {
  const { groupId, open } = await setUp('owner', 'We sail at nine');
  const screen = await open('/group-announcement');
  await screen.getByRole('button', { name: '编辑' }).click();
  const field = screen.getByRole('textbox', { name: '群公告' });
  const done = screen.getByRole('button', { name: '完成' });
  await field.fill('We sail at nine ');
  await expect.element(done).toBeDisabled();

  await field.fill('We sail at ten');
  await done.click();
  await expect.element(screen.getByText('本机没有本群密钥,无法加密公告')).toBeVisible();
  await putGroupKey(ME, groupId, 0, new Uint8Array(32).fill(1));
  await done.click();
  await expect.element(screen.getByText('保存失败,请稍后重试')).toBeVisible();
  await expect.element(field).toHaveValue('We sail at ten');
});
