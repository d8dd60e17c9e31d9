import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { openAccountDb } from '@/state/db/account-db';
import type { ChatMessage, Conversation } from './chat-records';
import { frameMedia } from './codecs/media-frame';
import { orderAtTheEnd } from './message-order';
import { createOutbox } from './outbox';
import * as dao from './outbox-dao';

const MINUTE = 60_000;
const NO_KEY = 'ERR_NO_GROUP_KEY: the group key is missing';

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

let identities = 0;

type Outcome = { failure: string; sentSeq?: number } | 'sent' | 'silence';

/**
 * An outbox with one conversation "c" of the group "g". Attempts to send end with `outcome`, until
 * the test changes `chat.outcome`.
 */
async function setUp(outcome: Outcome = 'sent', messages: Partial<ChatMessage>[] = []) {
  const db = await openAccountDb(`did:zq:${String(++identities).padStart(32, '0')}`);
  vi.useFakeTimers();
  const start = Date.now();
  const conversation = { id: 'c', groupId: 'g', messages } as Conversation;
  const chat = {
    outcome,
    conversations: [conversation],
    ...{ isOpen: true, isOffline: false, isCutOff: false },
  };
  vi.stubGlobal('fetch', async () => {
    if (chat.isCutOff) throw new TypeError('fetch failed');
    return Response.json({});
  });
  const sent: [seconds: number, id: string, seq?: number][] = [];
  const markFailed = vi.fn((_conversation: string, id: string, error: string) =>
    Object.assign(find(id) ?? {}, { status: 'failed', error }),
  );
  const find = (id: string) => conversation.messages.find((message) => message.id === id);
  const media = {
    persistSequence: vi.fn(async () => {}),
    applySequence: vi.fn(),
    stopAll: vi.fn(),
  };

  function send(id: string, seq?: number) {
    sent.push([Math.round((Date.now() - start) / 1000), id, seq]);
    outbox.enqueue('c', rowId(id), `text ${id}`);
    if (chat.outcome === 'silence') return;
    if (chat.outcome === 'sent') return outbox.done(rowId(id));
    outbox.rememberSeq(rowId(id), chat.outcome);
    void outbox.fail('c', rowId(id), chat.outcome.failure);
  }

  const create = () =>
    createOutbox(
      {
        current: () => (chat.isOpen ? db : null),
        enqueue: dao.enqueueOutbox,
        remove: dao.removeOutbox,
        rememberSeq: dao.rememberOutboxSeq,
        holdInfo: dao.outboxHoldInfoOf,
        hold: dao.holdOutbox,
        bump: dao.bumpOutbox,
        due: dao.dueOutbox,
        ids: dao.outboxIds,
      },
      {
        conversations: () => chat.conversations,
        conversationIdForGroup: (groupId) => (groupId === 'g' ? 'c' : undefined),
        isOffline: () => chat.isOffline,
        markFailed,
        resend: (_conversation, id, seq) => send(id, seq),
      },
      { ...media, message: (_conversation, id) => find(id), inFlight: () => false },
    );
  let outbox = create();

  return {
    ...{ db, chat, sent, send, markFailed, media },
    outbox: () => outbox,
    restart() {
      outbox.stop();
      outbox = create();
      return outbox.resume();
    },
    pass: (ms: number) => vi.advanceTimersByTimeAsync(ms),
    waiting: async () => [...(await dao.outboxIds(db))],
  };
}

test('a text goes out again after ever longer waits, under its first number, and fails at last', async () => {
  const { sent, send, pass, markFailed, waiting, chat } = await setUp({
    failure: 'ERR_A',
    sentSeq: 7,
  });
  send('m');
  await pass(1000);
  chat.outcome = { failure: 'ERR_B', sentSeq: 8 };
  await pass(10 * MINUTE);
  expect(sent).toEqual([
    [0, 'm', undefined],
    ...[1, 5, 20, 80, 380].map((seconds) => [seconds, 'm', 7]),
  ]);
  expect(markFailed.mock.calls).toEqual([['c', 'm', 'ERR_B']]);
  expect(await waiting()).toEqual([]);
});

test('a text stays in the outbox when that can’t be read for a moment', async () => {
  const { sent, send, pass, markFailed, chat, db, outbox } = await setUp({ failure: 'ERR_A' });
  await outbox().resume();
  vi.spyOn(db, 'getFirstAsync').mockRejectedValue(new Error('disk I/O error'));
  send('m');
  await pass(1000);
  chat.outcome = 'sent';
  await pass(MINUTE);
  expect(markFailed).not.toHaveBeenCalled();
  expect(sent).toHaveLength(2);
});

test('a text goes out again as soon as the phone has a connection', async () => {
  const { sent, send, pass, chat, outbox } = await setUp({ failure: 'ERR_NETWORK' });
  send('m');
  await pass(90_000);
  chat.outcome = 'sent';
  await outbox().flush();
  expect(sent.at(-1)).toEqual([90, 'm', undefined]);
});

test.each([
  { place: 'in a plane', fault: { isOffline: true } },
  { place: 'in a WiFi that leads nowhere', fault: { isCutOff: true } },
])('a text written $place waits for the network, and then has its tries', async ({ fault }) => {
  const { sent, send, pass, chat, outbox, markFailed } = await setUp({ failure: 'ERR_NETWORK' });
  Object.assign(chat, fault);
  send('m');
  // The outbox tries to send the text all the same, because some phones wrongly report that they
  // have no network.
  await pass(10_000);
  expect(sent.map(([seconds]) => seconds)).toEqual([0, 1, 2, 4, 8]);
  await pass(600 * MINUTE);
  expect(sent.length).toBeLessThan(150);
  Object.assign(chat, { isOffline: false, isCutOff: false });
  await outbox().flush();
  await pass(5 * MINUTE);
  expect(markFailed).not.toHaveBeenCalled();
  await pass(10 * MINUTE);
  expect(markFailed).toHaveBeenCalledOnce();
});

test('tries outside the schedule, as at each return to the app, cost a text none', async () => {
  const { sent, send, pass, outbox, markFailed } = await setUp({ failure: 'ERR_NETWORK' });
  send('m');
  for (let second = 0; second < 60; second += 2) {
    await pass(2000);
    await outbox().flush();
  }
  expect(sent.length).toBeGreaterThan(30);
  expect(markFailed).not.toHaveBeenCalled();
  await pass(10 * MINUTE);
  expect(sent.at(-1)?.[0]).toBe(380);
  expect(markFailed).toHaveBeenCalledOnce();
});

test('a text that comes before its sender is ready uses up no attempt', async () => {
  const failure = 'ERR_SEND_HANDLER_MISSING: message sender is not ready';
  const { sent, send, pass, chat } = await setUp({ failure });
  send('m');
  await pass(10_500);
  chat.outcome = 'sent';
  await pass(MINUTE);
  expect(sent.map(([seconds]) => seconds)).toEqual([0, 1, 2, 3, 5, 7, 10, 15]);
});

test.each(['x did_revoked x', 'ERR_CALL_NOT_ALLOWED: no', 'ERR_NOT_MEMBER: removed'])(
  '%s ends it at once',
  async (failure) => {
    const { sent, send, pass, markFailed, waiting } = await setUp({ failure });
    send('m');
    await pass(MINUTE);
    expect(sent).toHaveLength(1);
    expect(markFailed.mock.calls).toEqual([['c', 'm', failure]]);
    expect(await waiting()).toEqual([]);
  },
);

test('a text waits for the key of its group without using up its attempts', async () => {
  const { db, sent, send, pass, markFailed, outbox, chat } = await setUp({ failure: NO_KEY });
  await outbox().resume();
  send('m');
  send('n');
  await pass(29 * MINUTE);
  expect(sent.length).toBeGreaterThan(2 * 80);
  expect(await dao.outboxHoldInfoOf(db, rowId('m'))).toMatchObject({ retry: 0 });
  expect(markFailed).not.toHaveBeenCalled();

  chat.outcome = 'sent';
  sent.length = 0;
  await pass(1000);
  await outbox().flushForGroup('g');
  expect(sent.map(([, id]) => id)).toEqual(['m', 'n']);
});

test('but not for ever', async () => {
  const { send, pass, markFailed, outbox } = await setUp({ failure: NO_KEY });
  await outbox().resume();
  send('m');
  await pass(31 * MINUTE);
  expect(markFailed.mock.calls).toEqual([['c', 'm', 'group key not ready after 30min wait']]);
});

test('after a restart what waits goes out, and what nobody sends any more fails', async () => {
  const video = { ref: { ck: '', nonce: '', sha256: '', size: 1 }, mime: 'video/mp4', w: 1, h: 1 };
  const media = frameMedia({ ...video, mediaType: 'video' });
  const {
    db,
    sent,
    send,
    restart,
    pass,
    markFailed,
    chat,
    waiting,
    media: port,
  } = await setUp('silence', [
    { id: rowId('text'), text: 'text', status: 'sending' },
    { id: rowId('lost'), text: 'text', status: 'sending' },
    { id: rowId('untried'), text: 'text', status: 'sending', order: orderAtTheEnd([], 1, 1) },
    { id: rowId('video'), text: media, status: 'sending' },
    { id: rowId('read'), text: 'text', status: 'read' },
  ]);
  for (const id of ['text', 'video']) send(id);
  await dao.rememberOutboxSeq(db, rowId('video'), 5);
  await dao.enqueueOutbox(db, {
    id: rowId('gone'),
    convId: 'x',
    payload: '{"msgId":"","text":""}',
    nextAt: 0,
  });
  await dao.enqueueOutbox(db, { id: rowId('bad'), convId: 'c', payload: '{', nextAt: 0 });
  await pass(2000);
  sent.length = 0;
  chat.outcome = 'sent';

  await restart();
  expect(sent).toEqual([
    [2, 'text', undefined],
    [2, 'untried', undefined],
  ]);
  expect(port.persistSequence.mock.lastCall).toMatchObject([db, 'c', { id: 'video' }, 5]);
  expect(port.applySequence.mock.lastCall).toEqual(['c', 'video', 5]);
  expect(markFailed.mock.calls.map(([, id, reason]) => [id, reason])).toEqual([
    ['lost', '上次未发送完成,点按重发'],
    ['video', '上次未发送完成,点按重发'],
  ]);
  expect(await waiting()).toEqual([]);
});

test('a text that is on its way is left alone', async () => {
  const { sent, send, outbox, pass, markFailed } = await setUp('silence', [
    { id: rowId('m'), text: 'text', status: 'sending' },
  ]);
  const resumed = outbox().resume();
  send('m');
  await resumed;
  await pass(MINUTE);
  expect(sent).toHaveLength(1);
  expect(markFailed).not.toHaveBeenCalled();
});

test('the oldest fifty go first', async () => {
  const { db, sent, outbox, pass } = await setUp();
  for (let index = 0; index < 51; index += 1) {
    const id = rowId(`${index}`);
    const payload = JSON.stringify({ msgId: id, text: '' });
    await dao.enqueueOutbox(db, { id, convId: 'c', payload, nextAt: 0 });
    await pass(1);
  }
  await outbox().tick();
  expect(sent.map(([, id]) => Number(id))).toEqual(Array.from({ length: 50 }, (_, index) => index));
});

test('after a stop nothing goes out, and without a database a failure is final', async () => {
  const { sent, send, outbox, pass, markFailed, media, chat } = await setUp({ failure: 'ERR' });
  await outbox().resume();
  send('m');
  const { generation } = outbox();
  outbox().stop();
  expect(outbox().generation).toBe(generation + 1);
  expect(media.stopAll).toHaveBeenCalledOnce();
  await pass(10 * MINUTE);
  expect(sent).toHaveLength(1);
  expect(markFailed).not.toHaveBeenCalled();

  chat.isOpen = false;
  send('n');
  await pass(0);
  expect(markFailed.mock.calls).toEqual([['c', 'n', 'ERR']]);
});
