import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import ChatListScreen from '@/app/(tabs)/index';
import ConversationScreen from '@/app/chat/[id]';
import { appCore } from '@/core/app-core';
import { messageStateOf } from '@/core/create-app-core';
import { upsertConversation, upsertMessage } from '@/services/chat/chat-dao';
import type { ChatMessage } from '@/services/chat/chat-records';
import { chat, rowId } from '@/services/chat/messages/chat-fixture';
import { upsertContact } from '@/services/contacts/contact-dao';
import { addConversation, appendIncomingMessage, getConversations } from '@/state/chats';
import { openAccountDb } from '@/state/db/account-db';
import { longPress } from '../../test/long-press';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { signIn } from './sign-in';

const SCREENS = { './index.tsx': ChatListScreen, './chat/[id].tsx': ConversationScreen };
const BEN = newDid('1');

test('a phone opens again that an earlier version has let strangers strike', async () => {
  const me = newDid('2');
  const db = await openAccountDb(me);
  await upsertContact(db, { did: BEN, state: 'single', addedAt: 1, avatarRef: 'file:///%' });
  await upsertConversation(db, chat({ did: BEN, name: 'Ben' }), 1);
  const texts = ['Hello', '\0\0ginv:{"g":"toString"}', '\0\0dcard:{"d":"__proto__"}'];
  for (const [seq, text] of texts.entries()) {
    await upsertMessage(db, 'c1', {
      id: rowId(`${'b'.repeat(32)}:${seq}`),
      fromMe: false,
      text,
      ts: 1,
    });
  }
  await signIn(me);
  const screen = await openRoutes(SCREENS, '/');
  await screen.getByText('Ben').click();
  await expect.element(screen.getByText('Hello')).toBeVisible();
  await expect.poll(() => screen.getByText('无法显示此内容').elements().length).toBe(2);
  expect(document.body.textContent).not.toMatch(/toString|__proto__/);
});

/**
 * Damaged values that neither the chat list nor the chat can draw. The app accepts none from
 * others, so the test puts them into the chat directly.
 */
const BROKEN = { meeting: { kind: 'started', hostDid: 7 }, reactions: { ann: 7 } };

test('what can’t be drawn costs only its own place, and can still be opened and deleted', async () => {
  await signIn(newDid());
  // Hides the errors that React logs about every component that fails.
  const failed = vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => failed.mockRestore());
  const id = addConversation(BEN, 'Ben');
  const now = Date.now();
  for (const [seq, text] of ['Before', 'Broken', 'After'].entries()) {
    const order = { l: now + seq, c: 0, dev: 'b'.repeat(32), seq };
    appendIncomingMessage(BEN, { id: rowId(`${order.dev}:${seq}`), text, ts: now + seq, order });
  }
  const change = (text: string, part: object) =>
    messageStateOf(appCore).replace(id, (conversation) => ({
      ...conversation,
      messages: conversation.messages.map((message) =>
        message.text === text ? ({ ...message, ...part } as ChatMessage) : message,
      ),
    }));
  change('Broken', BROKEN);
  change('After', BROKEN);

  const screen = await openRoutes(SCREENS, '/');
  const undrawn = screen.getByText('无法显示此内容');
  await expect.element(undrawn).toBeVisible();
  await screen.getByText('Ben').click();
  await expect.poll(() => location.pathname).toBe(`/chat/${id}`);
  await expect.element(screen.getByText('Before')).toBeVisible();
  expect(undrawn.elements()).toHaveLength(2);

  change('After', { meeting: undefined, reactions: undefined });
  await expect.element(screen.getByText('After')).toBeVisible();
  await longPress(undrawn, 500);
  await page.getByRole('button', { name: '删除' }).click();
  await expect.poll(() => getConversations()[0]?.messages.length).toBe(2);
});
