import { expect, test, vi } from 'vitest';
import { MessageState } from '@/core/message-state';
import * as dao from '@/services/chat/chat-dao';
import { PAGE } from '@/services/chat/chat-dao';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { openAccountDb } from '@/state/db/account-db';
import { chat, message, OWN_DEVICE, OWNER, PEER, rowId } from './chat-fixture';
import { createReceiptApplication } from './receipt-application';
import { createReceivedChanges } from './received-changes';

vi.spyOn(console, 'log').mockReturnValue();

const id = (seq: number) => rowId(`${OWN_DEVICE}:${seq}`);

/**
 * The state after a restart: the database has more than two pages, and memory only the newest one.
 */
async function start(firstTime = 1) {
  const db = await openAccountDb(OWNER);
  const rest = { fromMe: true, status: 'sent', sentDev: OWN_DEVICE } as const;
  const all = Array.from({ length: 2 * PAGE + 5 }, (_, index) =>
    message(id(index + 1), firstTime + index, { ...rest, sentSeq: index + 1 }),
  );
  // The oldest message has a longer id on this phone than on others, because another conversation
  // had already used the short one.
  all[0] = { ...message(`${id(1)}~${'ab'.repeat(32)}`, firstTime), ...rest, sentSeq: 1 };
  await dao.upsertConversation(db, chat(), 1);
  await Promise.all(all.map((entry) => dao.upsertMessage(db, 'c1', entry)));
  const state = Object.assign(new MessageState(), {
    ownerDid: OWNER,
    conversations: await dao.loadChats(db),
  });

  const writeMessage = vi.fn(
    (conversationId: string, entry: ChatMessage) =>
      void dao.upsertMessage(db, conversationId, entry),
  );
  const stored = async () => {
    const [first] = await dao.loadChats(db);
    const messages = [...(first?.messages ?? [])];
    for (let hasMore = true; hasMore && messages[0]; ) {
      const page = await dao.loadOlderMessages(db, 'c1', dao.cursorOf(messages[0]));
      messages.unshift(...page.messages);
      hasMore = page.hasMore;
    }
    return messages;
  };
  return { db, state, writeMessage, stored };
}

test('receipts, edits and reactions reach messages that are not in memory', async () => {
  const { db, state, writeMessage, stored } = await start();
  const receipts = createReceiptApplication(state, {
    writeMessages: (conversationId, all) => void dao.upsertMessages(db, conversationId, all),
    lostTexts: { repairLost: async () => {}, isStored: () => true },
  });
  const changes = createReceivedChanges(state, {
    writeMessage,
    accountDid: () => OWNER,
    isUnsent: () => false,
  });
  expect(state.conversations[0]?.messages).toHaveLength(PAGE);

  const newest = 2 * PAGE + 5;
  receipts.markSentRead(PEER, [{ deviceHex: OWN_DEVICE, seq: newest - 1 }]);
  changes.applyIncomingReaction(PEER, id(1), PEER, '👍', 'add');
  changes.applyIncomingEditByPeer(PEER, id(1), 'second', 20, { did: OWNER });
  changes.applyIncomingEditByPeer(PEER, id(1), 'first', 10, { did: OWNER });
  changes.applyIncomingEditByPeer(PEER, id(newest + 1), 'unknown', 10, { did: OWNER });

  await vi.waitFor(async () => {
    const messages = await stored();
    expect(messages[0]).toMatchObject({
      ...{ text: 'second', editedAt: 20, reactions: { [PEER]: ['👍'] }, status: 'read' },
    });
    const unread = messages.filter(({ status }) => status !== 'read');
    expect(unread.map((entry) => entry.id)).toEqual([id(newest)]);
  });
  expect(state.conversations[0]?.messages).toHaveLength(PAGE);
});

test('a text that is not in memory gets its ticks once its store has shown that it has it', async () => {
  const { db, state, stored } = await start(Date.now());
  const isStored = vi.fn((_message: ChatMessage) => false);
  const receipts = createReceiptApplication(state, {
    writeMessages: (conversationId, all) => void dao.upsertMessages(db, conversationId, all),
    lostTexts: { repairLost: async () => {}, isStored },
  });
  const unread = async () => (await stored()).filter(({ status }) => status !== 'read');
  const newest = 2 * PAGE + 5;
  receipts.markSentRead(PEER, [{ deviceHex: OWN_DEVICE, seq: newest }]);
  await vi.waitFor(async () => {
    const covered = (await unread()).filter((message) => message.covered === 'read');
    expect(covered).toHaveLength(newest - 1);
  });

  isStored.mockImplementation(({ sentSeq }) => sentSeq !== 2);
  receipts.reviewSentTexts();
  await vi.waitFor(async () => expect(await unread()).toMatchObject([{ id: id(2) }]));
});

test('a search for lost texts knows one that has arrived, also if only others have written since', async () => {
  const { db, state } = await start(Date.now());
  for (let seq = 1; seq <= PAGE; seq += 1) {
    await dao.upsertMessage(
      db,
      'c1',
      message(rowId(`${'ee'.repeat(16)}:${seq}`), Date.now() + 1000),
    );
  }
  state.conversations = await dao.loadChats(db);
  const repairLost = vi.fn(async (_conversation: Conversation) => {});
  const receipts = createReceiptApplication(state, {
    writeMessages: (conversationId, all) => void dao.upsertMessages(db, conversationId, all),
    lostTexts: { repairLost, isStored: () => false },
  });
  const newest = 2 * PAGE + 5;
  receipts.markSentRead(PEER, [{ deviceHex: OWN_DEVICE, seq: newest }]);
  await vi.waitFor(() => {
    const known = repairLost.mock.lastCall?.[0].messages.filter(({ status }) => status === 'read');
    expect(known).toMatchObject([{ id: id(newest) }]);
  });
});
