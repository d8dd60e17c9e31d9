import { router, Stack } from 'expo-router';
import { beforeAll, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import ConversationScreen from '@/app/chat/[id]';
import GroupConversationScreen from '@/app/group/[id]';
import { frameMention, parseMention } from '@/services/chat/codecs/mentions';
import { parseReply } from '@/services/chat/codecs/reply';
import { rowId } from '@/services/chat/messages/chat-fixture';
import type { MyGroupRef } from '@/services/groups/requests/group-types';
import { watchVisibleGroup } from '@/services/groups/visible-group-refresh';
import {
  addConversation,
  appendIncomingGroupMessage,
  appendLocalGroupSystemMessage,
  getConversations,
  removeConversation,
  requestLocate,
} from '@/state/chats';
import { addContact, updateContactIdentity } from '@/state/contacts';
import { removeMyGroup, setGroupMembers, setMuteAllUntil } from '@/state/groups';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { addOwnGroup } from './own-group';
import { signIn } from './sign-in';

vi.mock('@/services/groups/visible-group-refresh', { spy: true });

const ME = newDid('a');
const BEN = newDid('b');
/** A stack keeps covered screens mounted, as the app does. */
const Layout = () => <Stack screenOptions={{ headerShown: false }} />;
const Home = () => null;
let seq = 0;

beforeAll(async () => {
  await signIn(ME);
  addContact(BEN, 'My dentist');
  updateContactIdentity(BEN, { nickname: 'Benjamin' });
});

/** Opens a group in which Ben has written a message. */
async function setUp(role: MyGroupRef['role'] = 'member') {
  const { id, groupId } = addOwnGroup(role);
  const member = { groupId, joinedEpoch: 0, status: 'active' } as const;
  setGroupMembers(groupId, [
    { ...member, memberRef: ME, role },
    { ...member, memberRef: BEN, role: 'member' },
  ]);
  const hear = (text: string) => {
    seq += 1;
    const order = { l: seq, c: 0, dev: 'b'.repeat(32), seq };
    const heard = { id: rowId(`${order.dev}:${seq}`), text, ts: seq, order, senderDid: BEN };
    appendIncomingGroupMessage(groupId, heard);
  };
  hear('Ahoy');

  const routes = {
    './_layout.tsx': Layout,
    './group/[id].tsx': GroupConversationScreen,
    './chat/[id].tsx': ConversationScreen,
    './contact/[id].tsx': Home,
    './index.tsx': Home,
  };
  const screen = await openRoutes(routes, '/');
  router.push({ pathname: '/group/[id]', params: { id } });
  await expect.element(screen.getByText('Ahoy')).toBeVisible();
  const conversation = () => getConversations().find((entry) => entry.id === id);
  return {
    ...{ id, groupId, screen, hear, conversation },
    field: screen.getByTestId('chat-message-input'),
    send: screen.getByTestId('chat-input-send'),
    lastText: () => conversation()?.messages.at(-1)?.text ?? '',
  };
}

test('who is mentioned or answered is called by the name that everybody knows', async () => {
  const { field, send, screen, lastText } = await setUp('owner');
  await field.fill('Hello @my');
  await expect.element(screen.getByText('所有人')).not.toBeInTheDocument();
  await screen.getByRole('button', { name: 'My dentist' }).last().click();
  await expect.element(field).toHaveValue('Hello @Benjamin ');
  await expect.element(field).toHaveFocus();
  await send.click();
  await expect
    .poll(() => parseMention(lastText()))
    .toMatchObject({
      text: 'Hello @Benjamin ',
      mentions: [{ did: BEN, start: 6, end: 15 }],
    });

  await screen.getByText('Ahoy').click({ button: 'right' });
  await screen.getByRole('button', { name: '回复' }).click();
  await expect.element(screen.getByText('回复 My dentist')).toBeVisible();
  await field.fill('Ahoy yourself');
  await send.click();
  await expect.poll(() => parseReply(lastText())?.quote.sender).toBe('Benjamin');
});

test('at a desk the arrow keys and Enter take whom to mention', async () => {
  const { field, screen } = await setUp('owner');
  await field.fill('Hello @');
  await expect.element(screen.getByText('所有人')).toBeVisible();
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowUp}{Enter}');
  await expect.element(field).toHaveValue('Hello @Benjamin ');
  await userEvent.keyboard('and{Enter}you');
  await expect.element(field).toHaveValue('Hello @Benjamin and\nyou');
  // The next mention begins at the top of the list again.
  await userEvent.keyboard(' @');
  await expect.element(screen.getByText('所有人')).toBeVisible();
  await userEvent.keyboard('{Enter}');
  await expect.element(field).toHaveValue('Hello @Benjamin and\nyou @所有人 ');
});

test('Escape closes the list of people to mention until the next "@"', async () => {
  const { field, screen } = await setUp('owner');
  const all = screen.getByText('所有人');
  await field.fill('Hello @');
  await expect.element(all).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(all).not.toBeInTheDocument();
  await userEvent.keyboard('所有');
  await expect.element(field).toHaveValue('Hello @所有');
  expect(all.query()).toBeNull();
  await userEvent.keyboard('{Backspace}{Backspace}{Backspace}@');
  await expect.element(all).toBeVisible();
});

test('a mention opens a person, however they are spelled, and nothing else', async () => {
  const { screen, hear } = await setUp();
  const id = addConversation(BEN);
  const count = getConversations().length;
  hear(
    frameMention('@Nobody and @Ben', [
      { did: 'nobody', start: 0, end: 7 },
      { did: BEN.slice(-32).toUpperCase(), start: 12, end: 16 },
    ]),
  );
  const { pathname } = location;
  await screen.getByText('@Nobody', { exact: true }).click();
  expect(location.pathname).toBe(pathname);
  await screen.getByText('@Ben', { exact: true }).click();
  await expect.poll(() => location.pathname).toBe(`/contact/${id}`);
  expect(getConversations()).toHaveLength(count);
});

test('a mute takes the composer away until it ends', async () => {
  const { groupId, field, screen } = await setUp();
  await field.fill('But');
  await screen.getByRole('button', { name: '表情' }).click();
  setMuteAllUntil(groupId, Date.now() + 3_600_000);
  const reason = screen.getByText('全员禁言');
  await expect.element(reason).toBeVisible();
  const placeOf = (text: typeof reason) => text.element().getBoundingClientRect();
  const gap = () => placeOf(reason).top - placeOf(screen.getByText('Ahoy')).bottom;
  await expect.poll(gap).toBeLessThan(100);
  setMuteAllUntil(groupId, Date.now() + 500);
  await expect.element(field).toHaveValue('But');
});

test('who was removed still reads the group, but can’t answer', async () => {
  const { groupId, field, screen } = await setUp();
  await expect.element(screen.getByText('2 名成员')).toBeVisible();
  removeMyGroup(groupId);
  await expect.element(screen.getByText('你已被移出群聊')).toBeVisible();
  await expect.element(field).not.toBeInTheDocument();
  await expect.element(screen.getByText('2 名成员')).not.toBeInTheDocument();

  await screen.getByText('Ahoy').click({ button: 'right' });
  await expect.element(screen.getByRole('button', { name: '复制' })).toBeVisible();
  expect(screen.getByRole('button', { name: '回复' }).query()).toBeNull();
});

test('the members are looked up when the app tells of a change, not when somebody writes', async () => {
  const { groupId, hear, screen } = await setUp();
  const lookUps = () =>
    vi.mocked(watchVisibleGroup).mock.calls.filter(([watched]) => watched === groupId).length;
  await expect.poll(lookUps).toBe(1);
  hear('Who is new?');
  await expect.element(screen.getByText('Who is new?')).toBeVisible();
  expect(lookUps()).toBe(1);
  appendLocalGroupSystemMessage(groupId, 'Dan has joined');
  await expect.poll(lookUps).toBe(2);
});

test('messages count as read again once another conversation above it was closed', async () => {
  const { hear, conversation, screen } = await setUp();
  await expect.poll(() => conversation()?.unread).toBe(0);
  const id = addConversation(BEN);
  router.push({ pathname: '/chat/[id]', params: { id } });
  await expect.poll(() => location.pathname).toBe(`/chat/${id}`);
  hear('Anybody there?');
  await expect.poll(() => conversation()?.unread).toBe(1);
  router.back();
  await expect.poll(() => conversation()?.unread).toBe(0);
  hear('Hello?');
  await expect.element(screen.getByText('Hello?')).toBeVisible();
  expect(conversation()?.unread).toBe(0);
});

test('a search also leads to a line that the app wrote', async () => {
  const { id, groupId, hear, conversation, screen } = await setUp();
  appendLocalGroupSystemMessage(groupId, 'Ben joined');
  const line = conversation()?.messages.find(({ system }) => system);
  // The line "Ben joined" has the current time, and the next messages have to come after it.
  seq = Date.now();
  for (let count = 0; count < 40; count++) hear(`Message ${count}`);
  const shown = screen.getByText('Ben joined');
  await expect.poll(() => shown.query()).toBeNull();
  requestLocate(id, rowId(line?.id ?? ''));
  await expect.element(shown).toBeInViewport();
});

test('a group that goes leaves the page that lies above it alone', async () => {
  const { id, groupId, conversation } = await setUp();
  const other = addConversation(BEN);
  router.push({ pathname: '/chat/[id]', params: { id: other } });
  await expect.poll(() => location.pathname).toBe(`/chat/${other}`);
  removeMyGroup(groupId);
  removeConversation(id);
  await expect.poll(() => conversation()).toBeUndefined();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(location.pathname).toBe(`/chat/${other}`);
  router.back();
  await expect.poll(() => location.pathname).toBe('/');
});
