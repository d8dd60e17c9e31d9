import { router, Stack } from 'expo-router';
import { beforeAll, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import ContactScreen from '@/app/contact/[id]';
import GroupSearchScreen from '@/app/group-search';
import SearchScreen from '@/app/search';
import SearchHitsScreen from '@/app/search-hits';
import { canonicalDid, type Did } from '@/lib/did';
import { rowId } from '@/services/chat/messages/chat-fixture';
import {
  addConversation,
  addGroupConversation,
  appendIncomingMessage,
  conversationSessionId,
} from '@/state/chats';
import { addContact } from '@/state/contacts';
import { setDeleted } from '@/state/conv-prefs';
import { removeMyGroup, upsertMyGroup } from '@/state/groups';
import { putSearchedKeyword } from '@/state/searched-keyword';
import { newDid } from './new-did';
import { openRoute, openRoutes } from './open-route';
import { signIn } from './sign-in';

const ME = newDid();
const [ANN, BEN] = [canonicalDid('b'.repeat(32)), canonicalDid('c'.repeat(32))];
let seq = 0;

function hear(peer: Did, text: string): void {
  seq += 1;
  const order = { l: seq, c: 0, dev: 'd1', seq };
  appendIncomingMessage(peer, { id: rowId(`d1:${seq}`), text, ts: seq, order });
}

beforeAll(async () => {
  await signIn(ME);
  addContact(ANN, 'Ann of the dinner club');
  hear(ANN, 'Dinner at eight');
  hear(BEN, 'dinner?');
  hear(BEN, 'Or lunch?');
  hear(BEN, 'No, dinner!');
});

const address = () => decodeURIComponent(location.pathname + location.search);

test.each([
  { row: /Ann.*b{32}/, goal: () => `/contact/${addConversation(ANN)}` },
  { row: /Dinner at eight/, goal: () => `/chat/${addConversation(ANN)}` },
  { row: /2 条相关记录/, goal: () => `/search-hits?convId=${addConversation(BEN)}` },
])('a search for "dinner" leads from $row on', async ({ row, goal }) => {
  const screen = await openRoute(SearchScreen, '/search');
  await screen.getByRole('textbox').fill(' dinner ');
  await screen.getByRole('button', { name: row }).click();
  await expect.poll(address).toBe(goal());
});

test('Escape leaves the search, but not what was found', async () => {
  const routes = {
    './_layout.tsx': () => <Stack screenOptions={{ headerShown: false }} />,
    './search.tsx': SearchScreen,
    './chat/[id].tsx': () => null,
    './index.tsx': () => null,
  };
  const screen = await openRoutes(routes, '/');
  router.push('/search');
  await screen.getByRole('textbox').fill('eight');
  await screen.getByRole('button', { name: /Dinner at eight/ }).click();
  const chat = `/chat/${addConversation(ANN)}`;
  await expect.poll(address).toBe(chat);
  await userEvent.keyboard('{Escape}');
  expect(address()).toBe(chat);
  router.back();
  await expect.poll(address).toBe('/search');
  await userEvent.keyboard('{Escape}');
  await expect.poll(address).toBe('/');
});

test('a group whose chat was deleted is found by those who still belong to it', async () => {
  const groupId = 'd'.repeat(32);
  upsertMyGroup({ groupId, role: 'member', joinedAt: 1 });
  const id = addGroupConversation(groupId, 'Sailors');
  setDeleted(conversationSessionId(id) ?? '', true);
  const screen = await openRoute(SearchScreen, '/search');
  await screen.getByRole('textbox').fill('sail');
  await expect.element(screen.getByText('Sailors')).toBeVisible();
  removeMyGroup(groupId);
  await expect.element(screen.getByText('没有找到相关结果')).toBeVisible();
});

test('the hits of one conversation are those of the keyword, the newest first', async () => {
  const id = addConversation(BEN);
  putSearchedKeyword(id, 'dinner');
  const screen = await openRoute(SearchHitsScreen, `/search-hits?convId=${id}`);
  await expect.element(screen.getByRole('heading')).toHaveTextContent('ccc…ccc · 2 条相关记录');
  const hits = screen.getByRole('button', { name: /dinner/ });
  expect(hits.elements().map((hit) => hit.textContent)).toEqual([
    expect.stringContaining('No, dinner!'),
    expect.stringContaining('dinner?'),
  ]);
  await hits.first().click();
  await expect.poll(address).toBe(`/chat/${id}`);
  await screen.unmount();

  // Simulates a reload of the page, which loses the text that was searched for.
  putSearchedKeyword('', '');
  await openRoute(SearchHitsScreen, `/search-hits?convId=${id}`);
  await expect.poll(address).toBe('/');
});

test('nothing counts as missing while it is still being looked for', async () => {
  const screen = await openRoute(GroupSearchScreen, `/group-search?id=${addConversation(BEN)}`);
  const shown: string[] = [];
  const watch = new MutationObserver(() => shown.push(document.body.textContent));
  watch.observe(document.body, { childList: true, subtree: true });
  await screen.getByRole('textbox').fill('lunch');
  await expect.element(screen.getByRole('button', { name: /Or lunch/ })).toBeVisible();
  watch.disconnect();
  expect(shown.filter((text) => text.includes('没有找到'))).toEqual([]);
  await screen.getByRole('textbox').fill('breakfast');
  await expect.element(screen.getByText(/没有找到/)).toBeVisible();
});

test('a hit found from the profile of somebody leads to the chat with them', async () => {
  const id = addConversation(BEN);
  const screen = await openRoute(ContactScreen, `/contact/${id}?id=${id}`);
  await screen.getByRole('button', { name: '搜索' }).click();
  await screen.getByRole('textbox').fill('lunch');
  await screen.getByRole('button', { name: /Or lunch/ }).click();
  await expect.poll(address).toBe(`/chat/${id}`);
});
