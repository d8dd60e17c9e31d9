import { router } from 'expo-router';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import NewChatScreen from '@/app/add';
import ConversationScreen from '@/app/chat/[id]';
import ContactInfoScreen from '@/app/contact/[id]';
import ForwardRoute from '@/app/group-invite-forward';
import { loadChats } from '@/services/chat/chat-dao';
import { saveDeviceSession } from '@/services/e2ee/device-session';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import {
  addConversation,
  getConversations,
  hydrateAuth,
  sendMessage,
  setMessageSender,
  waitForLocalAccountData,
} from '@/state/chats';
import { addContact, contactsReady } from '@/state/contacts';
import { openAccountDb } from '@/state/db/account-db';
import { identityContext, SIGNED_OUT } from '@/state/identity-context';
import { newDid } from './new-did';
import { openRoute, openRoutes } from './open-route';
import { signIn } from './sign-in';

vi.mock('@/services/chat/chat-dao', { spy: true });

const ME = newDid('a');
const FRIEND = newDid('b');
let storedId = '';

beforeAll(async () => {
  await signIn(ME);
  await saveDeviceSession(aDeviceSession(ME));
  let seq = 0;
  setMessageSender(async () => ({ seq: ++seq, deviceHex: 'd1' }));
  addContact(FRIEND, 'Ben');
  storedId = addConversation(FRIEND);
  sendMessage(storedId, 'of yesterday');
  await expectKept('of yesterday');
});

/** Simulates a restart of the app. Returns a function that lets the chats be loaded. */
async function restart(): Promise<() => void> {
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  vi.mocked(loadChats).mockImplementationOnce((db) => held.then(() => loadChats(db)));
  onTestFinished(release);
  identityContext.assignAuth(SIGNED_OUT);
  await hydrateAuth();
  await contactsReady();
  return release;
}

/** Expects the message in the only conversation, in memory and in the database. */
const expectKept = (text: string) =>
  vi.waitFor(async () => {
    const sent = expect.objectContaining({ text: expect.stringContaining(text), status: 'sent' });
    const chats = [{ id: storedId, messages: expect.arrayContaining([sent]) }];
    expect(getConversations()).toMatchObject(chats);
    expect(await loadChats(await openAccountDb(ME))).toMatchObject(chats);
  });

test('a chat that was begun meanwhile goes on as the stored one', async () => {
  const release = await restart();
  const screens = { './add.tsx': NewChatScreen, './chat/[id].tsx': ConversationScreen };
  const screen = await openRoutes(screens, '/add');
  await screen.getByText('Ben').click();
  await expect.poll(() => location.pathname).toMatch(/^\/chat\//);
  expect(screen.getByTestId('chat-message-input').query()).toBeNull();

  release();
  await expect.element(screen.getByText('of yesterday')).toBeVisible();
  await expect.poll(() => location.pathname).toBe(`/chat/${storedId}`);
  await screen.getByTestId('chat-message-input').fill('of today');
  await screen.getByTestId('chat-input-send').click();
  await expectKept('of today');
  await expectKept('of yesterday');
});

test('the browser goes back and forth through screens that were opened meanwhile', async () => {
  const release = await restart();
  const screens = {
    './add.tsx': NewChatScreen,
    './contact/[id].tsx': ContactInfoScreen,
    './chat/[id].tsx': ConversationScreen,
  };
  const screen = await openRoutes(screens, '/add');
  router.push({ pathname: '/contact/[id]', params: { id: addConversation(FRIEND), from: 'x' } });
  await screen.getByText('发消息').click();
  release();

  const address = () => location.pathname + location.search;
  const [profile, chat] = [`/contact/${storedId}?from=x`, `/chat/${storedId}`];
  await expect.poll(address).toBe(chat);
  history.back();
  await expect.poll(address).toBe(profile);
  history.forward();
  await expect.poll(address).toBe(chat);
});

test('a profile is not called missing before the chats are read', async () => {
  const release = await restart();
  const screen = await openRoutes({ './contact/[id].tsx': ContactInfoScreen }, '/contact/nobody');
  await expect.element(screen.getByRole('button', { name: '返回' })).toBeVisible();
  expect(screen.getByText('联系人不存在').query()).toBeNull();
  release();
  await expect.element(screen.getByText('联系人不存在')).toBeVisible();
});

test('a card that is forwarded at once is not lost from the history', async () => {
  const release = await restart();
  const card = new URLSearchParams({ cardDid: newDid('c'), cardName: 'Cleo' });
  const screen = await openRoute(ForwardRoute, `/group-invite-forward?${card}`);
  const forward = async () => {
    await screen.getByText('联系人', { exact: true }).click();
    await screen.getByText('Ben').click();
  };
  // The contact's card is forwarded as soon as the screen offers it, perhaps while the chats are
  // still loading.
  const isOffered = screen.getByText('转发给').query() !== null;
  if (isOffered) await forward();
  release();
  await waitForLocalAccountData(ME);
  if (!isOffered) await forward();
  await expectKept('Cleo');
});
