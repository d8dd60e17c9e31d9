import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import TabsLayout from '@/app/(tabs)/_layout';
import ContactsScreen from '@/app/(tabs)/contacts';
import ChatListScreen from '@/app/(tabs)/index';
import MineScreen from '@/app/(tabs)/mine';
import { canonicalDid } from '@/lib/did';
import { rowId } from '@/services/chat/messages/chat-fixture';
import {
  addConversation,
  addGroupConversation,
  appendIncomingMessage,
  appendSystemMessage,
  conversationSessionId,
  getConversations,
  login,
  markRead,
  markSyncedOnce,
  waitForLocalAccountData,
} from '@/state/chats';
import { addContact, blockPeer } from '@/state/contacts';
import { setDraft } from '@/state/conv-prefs';
import { removeMyGroup, setMuteAllUntil, upsertMyGroup } from '@/state/groups';
import { longPress } from '../../test/long-press';
import { newDid } from './new-did';
import { openRoutes } from './open-route';

const ME = newDid();
const personOf = (index: number) => canonicalDid(index.toString(16).padStart(32, '0'));
const SILENCED = 'e'.repeat(32);
const Elsewhere = () => null;

const beginText = (id: string, text: string) =>
  setDraft(conversationSessionId(id) ?? '', { text, updatedAt: 1 });

const SCREENS = {
  './(tabs)/_layout.tsx': TabsLayout,
  './(tabs)/index.tsx': ChatListScreen,
  './(tabs)/contacts.tsx': ContactsScreen,
  './(tabs)/mine.tsx': MineScreen,
  './chat/[id].tsx': Elsewhere,
  './welcome.tsx': Elsewhere,
};

/** Who is in the list, from top to bottom. */
const names = () =>
  page
    .getByText(/^Person/)
    .elements()
    .map((name) => name.textContent);

/** Creates conversations with one message each, and returns their ids, newest first. */
function writtenBy(count: number): string[] {
  return Array.from({ length: count }, (_, index) => {
    const id = addConversation(personOf(index), `Person ${index}`);
    const ts = 1e12 - index;
    const order = { l: ts, c: 0, dev: 'd1', seq: index };
    appendIncomingMessage(personOf(index), {
      id: rowId(`d1:${index}`),
      text: `Hi ${index}`,
      ts,
      order,
    });
    return id;
  });
}

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

test('whoever is signed out is led to the welcome page', async () => {
  await openRoutes(SCREENS, '/contacts');
  await expect.poll(() => location.pathname).toBe('/welcome');
});

test('the list empties, fills and follows what is done with its rows', async () => {
  login('google', ME);
  await expect.poll(() => waitForLocalAccountData(ME)).toBe(true);
  const screen = await openRoutes(SCREENS, '/');
  expect(screen.getByText('还没有聊天').query()).toBeNull();
  markSyncedOnce();
  await expect.element(screen.getByText('还没有聊天')).toBeVisible();

  const ids = writtenBy(60);
  await expect.poll(() => names().slice(0, 2)).toEqual(['Person 0', 'Person 1']);
  await expect.element(screen.getByRole('tab', { name: '聊天' })).toHaveTextContent('60');

  const hold = (name: string) => longPress(screen.getByText(name, { exact: true }), 500);
  await hold('Person 1');
  await screen.getByRole('menuitem', { name: '置顶' }).click();
  await expect.poll(() => names()[0]).toBe('Person 1');

  await hold('Person 0');
  await screen.getByRole('menuitem', { name: '删除' }).click();
  await screen.getByRole('alertdialog').getByRole('button', { name: '取消' }).click();
  expect(names()).toContain('Person 0');
  await screen.getByText('Person 0', { exact: true }).click({ button: 'right' });
  await screen.getByRole('menuitem', { name: '删除' }).click();
  await screen.getByRole('alertdialog').getByRole('button', { name: '删除' }).click();
  await expect.poll(names).not.toContain('Person 0');
  expect(getConversations()).toHaveLength(59);

  for (const id of ids.slice(0, 50)) markRead(id);
  expect(screen.getByText('Person 50').query()).toBeNull();
  // A double tap has to happen within a short time. The clock is stopped, so that a slow page can't
  // exceed it.
  vi.setSystemTime(Date.now());
  await screen.getByRole('tab', { name: '聊天' }).dblClick().finally(vi.useRealTimers);
  await expect.element(screen.getByText('Person 50')).toBeInViewport();
});

test('what led here is told once, not again after a reload', async () => {
  // The opening isn't awaited yet, because the notice is visible only briefly and might be gone by
  // then.
  const opened = openRoutes(SCREENS, '/?notice=Bye');
  await expect.element(page.getByText('Bye')).toBeVisible();
  await opened;
  await expect.poll(() => location.search).toBe('');
});

test('a private group tells no more than how many belong to it, or that one no longer does', async () => {
  const groupId = 'f'.repeat(32);
  upsertMyGroup({ groupId, role: 'member', joinedAt: 1 });
  const id = addGroupConversation(groupId, 'Sailors', 'privacy');
  appendSystemMessage(id, 'Welcome');
  const screen = await openRoutes(SCREENS, '/');
  await expect.element(screen.getByText('1 名成员')).toBeVisible();
  beginText(id, 'Ahoy');
  await expect.element(screen.getByText('Ahoy')).toBeVisible();
  removeMyGroup(groupId);
  await expect.element(screen.getByText('你已被移出群聊')).toBeVisible();
});

test.each([
  {
    who: 'somebody who was blocked',
    begin: () => addConversation(personOf(902)),
    end: () => blockPeer(personOf(902)),
  },
  {
    who: 'a group that was silenced',
    begin() {
      upsertMyGroup({ groupId: SILENCED, role: 'member', joinedAt: 1 });
      return addGroupConversation(SILENCED, 'Choir');
    },
    end: () => setMuteAllUntil(SILENCED, Date.now() + 3_600_000),
  },
])('what was begun for $who since gives way to the last line', async ({ begin, end }) => {
  const id = begin();
  appendSystemMessage(id, `Hello ${id}`);
  beginText(id, 'Dear');
  const screen = await openRoutes(SCREENS, '/');
  await expect.element(screen.getByText('Dear')).toBeVisible();
  end();
  await expect.element(screen.getByText(`Hello ${id}`)).toBeVisible();
});

test('a contact leads to one conversation, however often', async () => {
  await page.viewport(402, 874);
  addContact(personOf(900), 'Anna');
  addContact(personOf(901), 'Bo');
  const screen = await openRoutes(SCREENS, '/');
  await screen.getByRole('tab', { name: '联系人' }).click();
  const field = screen.getByRole('textbox', { name: '搜索' });
  await field.fill('x');
  await expect.element(screen.getByText('未找到匹配「x」的联系人')).toBeVisible();
  await field.fill(' ANN');
  expect(screen.getByText('Bo').query()).toBeNull();

  await userEvent.click(screen.getByText('Anna'));
  await expect.poll(() => location.pathname).toMatch(/^\/chat\//);
  const chat = location.pathname;
  history.back();
  await expect.element(field).toHaveValue('');
  await userEvent.click(screen.getByText('Anna'));
  await expect.poll(() => location.pathname).toBe(chat);
});

test.each([
  { path: '/', above: 3, between: 11, below: 58 },
  { path: '/contacts', above: 4, between: 12, below: 57 },
])('at $path, rows stay in their place, wherever somebody writes', async ({ path, ...writers }) => {
  for (let index = 1; index < 60; index += 1) addContact(personOf(index), `Person ${index}`);
  const screen = await openRoutes(SCREENS, path);
  const row = screen.getByText('Person 15');
  const place = () => row.element().getBoundingClientRect().top;
  await expect.element(screen.getByText('Person 9')).toBeVisible();
  screen.getByText('Person 9').element().scrollIntoView();
  await expect.element(row).toBeInViewport();
  const before = place();

  for (const writer of Object.values(writers)) {
    const ts = Date.now();
    const order = { l: ts, c: 0, dev: 'd1', seq: ts };
    appendIncomingMessage(personOf(writer), { id: rowId(`d1:${ts}`), text: 'Hey', ts, order });
    await expect.poll(() => names().slice(0, 2)).toContain(`Person ${writer}`);
    expect(place()).toBe(before);
  }
});
