import { expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { CodedError } from '@/lib/errors';
import { NOBODY } from '@/lib/received-values';
import type { ChatMessage, SendConfirmation } from '@/services/chat/chat-records';
import { insertSorted } from '@/services/chat/message-order';
import { isTooEarly } from '@/services/chat/outbox-policy';
import { chat, holding, message, OWN_DEVICE, OWNER, PEER, rowId } from './chat-fixture';
import { withText } from './edit-history';
import { createOutgoingMessages, type MessageSender } from './outgoing-messages';
import { isPeerRevoked, isSelfRevoked } from './revoked-errors';
import { confirmedMessageId } from './send-confirmation';

const warn = vi.spyOn(console, 'warn').mockReturnValue();

const KEY = 'ab'.repeat(32);

/**
 * A direct conversation, a group and a private group, with a relay that answers only when told to.
 */
function setUp() {
  const state = holding(
    chat(),
    chat({ id: 'c2', did: NOBODY, kind: 'group', groupId: 'g' }),
    chat({ id: 'c3', did: NOBODY, kind: 'privacy', groupId: 'p' }),
  );
  const relay = createDeferred<SendConfirmation>();
  const send = vi.fn<MessageSender>(() => relay.promise);
  const ports = {
    sendExistingMedia: vi.fn((_id: string, text: string) => text === 'media'),
    nextId: () => ({ id: state.nextLocalId('m'), sequence: state.idSequence }),
    writeMessage: vi.fn(async () => {}),
    deleteMessage: vi.fn(),
    replaceRow: vi.fn(),
    onConfirmed: vi.fn(),
    reviveConversation: vi.fn(),
    sender: vi.fn<() => MessageSender | null>(() => send),
    groupSender: vi.fn<(isPrivacy: boolean) => MessageSender | null>(() => send),
    schedulePreview: vi.fn(),
    revokeIdentity: vi.fn(async () => {}),
    outbox: {
      ...{ enqueue: vi.fn(), done: vi.fn(), fail: vi.fn(), rememberSeq: vi.fn() },
      isUnderWay: vi.fn((_id: string) => true),
      flush: vi.fn(async () => {}),
    },
  };
  const messages = (id = 'c1'): readonly ChatMessage[] =>
    state.conversations.find((conversation) => conversation.id === id)?.messages ?? [];
  const texts = (id?: string) => messages(id).map(({ text, status }) => `${text} ${status}`);
  return { state, relay, send, ports, messages, texts, ...createOutgoingMessages(state, ports) };
}

const edit = { text: 'pay 10', editedAt: 9 };
const firstAttempt = { takeClock: expect.any(Function), keepOrder: expect.any(Function) };

test('a text is kept before it is sent, and gets its number from the relay', async () => {
  const { relay, send, ports, messages, sendMessage } = setUp();
  sendMessage('c1', '   ');
  sendMessage('unknown', 'hello');
  sendMessage('c1', 'media');
  expect(messages()).toEqual([]);

  sendMessage('c1', ' hello ', { originalText: 'hallo', translatedFrom: 'de' });
  const [sending] = messages();
  expect(sending).toMatchObject({
    ...{ text: 'hello', status: 'sending', fromMe: true },
    ...{ originalText: 'hallo', translatedFrom: 'de', order: { dev: '~~' } },
  });
  expect(ports.writeMessage).toHaveBeenCalledExactlyOnceWith('c1', sending);
  expect(ports.outbox.enqueue).toHaveBeenCalledExactlyOnceWith('c1', sending?.id, 'hello');
  expect(ports.outbox.enqueue).toHaveBeenCalledBefore(send);
  expect(send).toHaveBeenCalledExactlyOnceWith(PEER, 'hello', firstAttempt);

  const order = { l: 1, c: 0, dev: OWN_DEVICE, seq: 7 };
  relay.resolve({ seq: 7, deviceHex: OWN_DEVICE, order });
  const id = `${OWN_DEVICE}:7`;
  await vi.waitFor(() => expect(ports.schedulePreview).toHaveBeenCalledWith('c1', id, 'hello'));
  const confirmed = { id, begunAs: sending?.id, order, sentSeq: 7, sentDev: OWN_DEVICE };
  const sent = { ...sending, ...confirmed, status: 'sent' };
  expect(messages()).toEqual([sent]);
  expect(ports.replaceRow).toHaveBeenCalledExactlyOnceWith('c1', sending?.id, sent);
  expect(ports.outbox.done).toHaveBeenCalledExactlyOnceWith(sending?.id);
  expect(ports.onConfirmed).toHaveBeenCalledExactlyOnceWith('c1', sending?.id, id);
});

test('messages stand in the order in which everybody sees them', async () => {
  const { state, relay, texts, sendMessage, ports } = setUp();
  // The peer's clock is ahead.
  const l = Date.now() + 600_000;
  const question = message('question', 1, { order: { l, c: 0, dev: 'd', seq: 1 } });
  state.replace('c1', (entry) => ({ ...entry, messages: [question] }));
  sendMessage('c1', 'one');
  sendMessage('c1', 'two');
  expect(texts()).toEqual(['question undefined', 'one sending', 'two sending']);

  const order = { l: l - 1, c: 0, dev: OWN_DEVICE, seq: 1 };
  relay.resolve({ seq: 1, deviceHex: OWN_DEVICE, order });
  await vi.waitFor(() => expect(ports.outbox.done).toHaveBeenCalledTimes(2));
  expect(texts()).toEqual(['one sent', 'question undefined']);
});

test('texts stand in the order in which they were written, whichever goes out first', async () => {
  const { state, send, ports, texts, messages, leaveGivenUp, ...commands } = setUp();
  const { sendMessage, sendMessageAutoTranslate, resendText } = commands;
  let l = 100;
  let isOnline = false;
  const sealed: number[] = [];
  send.mockImplementation(async (_peer, _text, { takeClock, keepOrder } = {}) => {
    if (!isOnline) throw new Error('offline');
    const clock = await takeClock?.(async () => ({ l: ++l, c: 0 }));
    const order = { l: 0, c: 0, ...clock, dev: OWN_DEVICE, seq: sealed.length };
    sealed.push(order.l);
    await keepOrder?.(order);
    return { seq: order.seq, deviceHex: OWN_DEVICE, order };
  });
  const translated = createDeferred<{ translation: string; srcLang: string }>();
  sendMessage('c1', 'one');
  sendMessageAutoTranslate('c1', 'zwei', () => translated.promise, sendMessage);
  sendMessage('c1', 'three');
  sendMessage('c1', 'four');
  await vi.waitFor(() => expect(ports.outbox.fail).toHaveBeenCalledTimes(3));
  state.replace('c1', (entry) => ({
    ...entry,
    messages: insertSorted(entry.messages, message('answer', 50)),
  }));
  const [, one, , three] = messages();
  const shown = () => messages().map(({ text }) => text);
  expect(shown()).toEqual(['answer', 'one', 'zwei', 'three', 'four']);

  isOnline = true;
  resendText('c1', rowId(three?.id ?? ''));
  await vi.waitFor(() => expect(texts()).toContain('three sent'));
  expect(shown()).toEqual(['answer', 'one', 'zwei', 'three', 'four']);
  translated.resolve({ translation: 'two', srcLang: 'de' });
  await vi.waitFor(() => expect(texts()).toContain('two sent'));
  resendText('c1', rowId(one?.id ?? ''));
  await vi.waitFor(() => expect(texts()).toContain('one sent'));
  expect(shown()).toEqual(['answer', 'one', 'two', 'three', 'four']);
  // The clocks of the texts, in the order of sending. All devices sort by clock, so the first text
  // stays first, although it was sent last.
  expect(sealed).toEqual([103, 102, 101]);

  // The app gives up sending the last text. One that is written later must still stand below it.
  const four = messages().at(-1);
  state.replace('c1', (entry) => ({
    ...entry,
    messages: entry.messages.map((each) =>
      each.id === four?.id ? { ...each, status: 'failed' } : each,
    ),
  }));
  leaveGivenUp('c1');
  sendMessage('c1', 'five');
  await vi.waitFor(() => expect(texts()).toContain('five sent'));
  expect(shown()).toEqual(['answer', 'one', 'two', 'three', 'four', 'five']);
});

test('a message that came back before its confirmation is there once', async () => {
  const { state, relay, ports, texts, sendGroupMessage, sendMessage } = setUp();
  const copy = message(`${OWN_DEVICE}:7`, 1, { text: 'hello', status: 'sent', fromMe: true });
  for (const id of ['c1', 'c2']) {
    state.replace(id, (entry) => ({ ...entry, messages: [copy] }));
  }
  sendMessage('c1', 'hello');
  sendGroupMessage('c2', 'hello');
  relay.resolve({ seq: 7, deviceHex: OWN_DEVICE });
  await vi.waitFor(() => expect(ports.outbox.done).toHaveBeenCalledTimes(2));
  expect([texts('c1'), texts('c2')]).toEqual([['hello sent'], ['hello sent']]);
  expect(ports.schedulePreview).not.toHaveBeenCalled();
});

test('a group whose store gives a text back confirms it', async () => {
  const { send, messages, ports, sendGroupMessage, confirmReturned } = setUp();
  sendGroupMessage('c2', 'hello');
  const order = { l: 1, c: 0, dev: OWN_DEVICE, seq: 7 };
  await send.mock.calls[0]?.[2]?.keepOrder?.(order);
  const id = rowId(`${OWN_DEVICE}:7`);
  expect(confirmReturned('c2', { id, text: 'of another device', order })).toBe(false);
  expect(confirmReturned('c2', { id, text: 'hello', order, isLive: true })).toBe(true);
  expect(messages('c2')).toMatchObject([{ status: 'sending' }]);
  expect(confirmReturned('c2', { id, text: 'hello', order })).toBe(true);
  expect(messages('c2')).toMatchObject([{ id, status: 'sent', order, sentSeq: 7 }]);
  expect(ports.outbox.done).toHaveBeenCalledOnce();
});

test('a private group knows a text by its first version, whatever became of it meanwhile', () => {
  const { state, send, texts, sendGroupMessage, resendText, confirmReturned } = setUp();
  sendGroupMessage('c3', 'pay 100');
  const order = { l: 1, c: 0, dev: OWN_DEVICE, seq: 4 };
  state.replace('c3', (conversation) => ({
    ...conversation,
    messages: conversation.messages.map((entry) => withText({ ...entry, order }, edit)),
  }));
  resendText('c3', rowId(state.conversations[2]?.messages[0]?.id ?? ''));
  expect(send.mock.lastCall?.[1]).toBe('pay 100');
  expect(confirmReturned('c3', { id: rowId(`${KEY}:4`), text: 'pay 100', order })).toBe(true);
  expect(texts('c3')).toEqual(['pay 10 sent']);
});

test('a private group keeps two texts under one number', async () => {
  const { state, relay, ports, messages, sendGroupMessage } = setUp();
  const other = message(`${KEY}:7`, 1, { text: 'other' });
  state.replace('c3', (entry) => ({ ...entry, messages: [other] }));
  sendGroupMessage('c1', 'not a group');
  sendGroupMessage('c3', 'hello');
  relay.resolve({ seq: 7, deviceHex: KEY, canonicalId: rowId(`${KEY}:7`) });
  await vi.waitFor(() => expect(ports.outbox.done).toHaveBeenCalledOnce());
  expect(ports.groupSender).toHaveBeenCalledExactlyOnceWith(true);
  expect(messages('c3')[1]?.id).toMatch(new RegExp(`^${KEY}:7~[0-9a-f]{64}$`));
});

const failures: [string, unknown, string][] = [
  ['with a code', new CodedError('ERR_X', 'why'), 'ERR_X: why'],
  ['without a code', new Error('why'), 'why'],
  ['without a reason', undefined, '发送失败'],
];

test.each(failures)('a failure %s goes to the outbox', async (_name, error, reason) => {
  const { relay, ports, texts, messages, sendMessage } = setUp();
  sendMessage('c1', 'hello');
  const id = messages()[0]?.id;
  relay.reject(error);
  await vi.waitFor(() => expect(ports.outbox.fail).toHaveBeenCalledWith('c1', id, reason));
  expect(ports.outbox.rememberSeq).toHaveBeenCalledBefore(ports.outbox.fail);
  expect(texts()).toEqual(['hello sending']);
  expect(ports.revokeIdentity).not.toHaveBeenCalled();
});

test('while the relay refuses everything, earlier texts are tried one at a time', async () => {
  const { relay, send, ports, messages, sendMessage, resendText } = setUp();
  send.mockRejectedValue(Object.assign(new Error('refused'), { sentSeq: 7 }));
  for (let times = 0; times < 100; times += 1) sendMessage('c1', 'refused');
  await vi.waitFor(() => expect(ports.outbox.fail).toHaveBeenCalledTimes(100));
  send.mockClear().mockReturnValue(relay.promise);
  for (const { id } of messages().slice(0, 2)) resendText('c1', id);
  expect(send).toHaveBeenCalledOnce();
  expect(isTooEarly(ports.outbox.fail.mock.lastCall?.[2])).toBe(true);
  // A new text is always tried: the relay may pass it on and only lose its answers.
  sendMessage('c1', 'new');
  expect(send).toHaveBeenCalledTimes(2);

  relay.resolve({ seq: 8, deviceHex: OWN_DEVICE });
  await vi.waitFor(() => expect(ports.outbox.done).toHaveBeenCalled());
  send.mockClear().mockReturnValue(createDeferred<SendConfirmation>().promise);
  for (const { id } of messages().slice(1, 3)) resendText('c1', id);
  expect(send).toHaveBeenCalledTimes(2);
});

test('nothing is sent while the relay service does not run, or without a valid answer', async () => {
  const { relay, ports, sendMessage, sendGroupMessage } = setUp();
  ports.sender.mockReturnValueOnce(null);
  ports.groupSender.mockReturnValueOnce(null);
  sendMessage('c1', 'hello');
  sendGroupMessage('c2', 'hello');
  sendMessage('c1', 'hello');
  relay.resolve({ seq: -1, deviceHex: OWN_DEVICE });
  await vi.waitFor(() => expect(ports.outbox.fail).toHaveBeenCalledTimes(3));
  expect(ports.outbox.fail.mock.calls.map(([, , reason]) => reason)).toEqual([
    'ERR_SEND_HANDLER_MISSING: message sender is not ready',
    'ERR_SEND_HANDLER_MISSING: group sender is not ready',
    'ERR_SEND_ACK_INVALID: Message send did not return a valid confirmation',
  ]);
  expect(confirmedMessageId({ seq: 0, deviceHex: 'd', canonicalId: rowId('c') })).toBe('d:0');
  expect(confirmedMessageId({ seq: 0, deviceHex: 'd', canonicalId: rowId('c') }, true)).toBe('c');
});

test('a text that was given up goes to the end when it is sent again, with its number', async () => {
  const { state, relay, send, ports, texts, resendText } = setUp();
  const order = { l: 1, c: 0, dev: '~~', seq: 1 };
  const failed = message('m1', 1, { fromMe: true, status: 'failed', error: 'ERR_X', order });
  state.replace('c1', (entry) => ({ ...entry, messages: [failed, message('later', 2)] }));
  resendText('c1', rowId('gone'));
  resendText('c1', rowId('m1'), 5);
  expect(texts()).toEqual(['later undefined', 'm1 sending']);
  expect(ports.outbox.enqueue).toHaveBeenCalledExactlyOnceWith('c1', 'm1', 'm1');
  expect(send).toHaveBeenCalledExactlyOnceWith(PEER, 'm1', { reuseSeq: 5, ...firstAttempt });
  relay.resolve({ seq: 5, deviceHex: OWN_DEVICE });
  await vi.waitFor(() => expect(texts()).toEqual(['later undefined', 'm1 sent']));
  expect(state.conversations[0]?.messages[1]).not.toHaveProperty('error');
});

test('a text that a group has refused goes to the end when it is sent again, with its number', () => {
  const { state, send, texts, resendText } = setUp();
  const order = { l: 1, c: 0, dev: OWN_DEVICE, seq: 5 };
  const refused = { fromMe: true, status: 'failed', error: 'ERR_GROUP_MUTED: …', order } as const;
  const messages = [message('m1', 1, refused), message('later', 2)];
  state.replace('c2', (entry) => ({ ...entry, messages }));
  resendText('c2', rowId('m1'));
  expect(texts('c2')).toEqual(['later undefined', 'm1 sending']);
  expect(send).toHaveBeenCalledExactlyOnceWith('g', 'm1', { reuseSeq: 5, ...firstAttempt });
});

test('what may have reached somebody goes out again as the same message', async () => {
  const { send, ports, messages, sendMessage, resendText } = setUp();
  sendMessage('c1', 'hello');
  const [sending] = messages();
  const order = { l: 1, c: 0, dev: OWN_DEVICE, seq: 7 };
  // The text is sent a minute after it was written, because there was no connection.
  const ts = Date.now() + 60_000;
  vi.useFakeTimers({ toFake: ['Date'], now: ts });
  await send.mock.calls[0]?.[2]?.keepOrder?.(order);
  expect(messages()).toEqual([{ ...sending, order, ts }]);
  expect(ports.writeMessage).toHaveBeenLastCalledWith('c1', { ...sending, order, ts });

  vi.setSystemTime(ts + 60_000);
  resendText('c1', rowId(sending?.id ?? ''));
  await send.mock.calls[1]?.[2]?.keepOrder?.(order);
  vi.useRealTimers();
  expect(send).toHaveBeenLastCalledWith(PEER, 'hello', { order, ...firstAttempt });
  expect(messages()).toEqual([{ ...sending, order, ts }]);
});

test('whoever was revoked is signed out, and nobody else', async () => {
  const revoked = (subjectDid: string) =>
    Object.assign(new CodedError('err_did_revoked'), { subjectDid });
  expect(isSelfRevoked(revoked(OWNER.slice(7).toUpperCase()), OWNER)).toBe(true);
  expect(isSelfRevoked(revoked(PEER), OWNER)).toBe(false);
  expect(isSelfRevoked(revoked(OWNER), NOBODY)).toBe(false);
  expect(isSelfRevoked(new CodedError('ERR_DID_REVOKED'), OWNER)).toBe(false);
  expect(isPeerRevoked(revoked(PEER), OWNER)).toBe(true);
  expect(isPeerRevoked(revoked(OWNER), OWNER)).toBe(false);
  expect(isPeerRevoked(new Error('ERR_DID_REVOKED'), OWNER)).toBe(false);

  const { relay, ports, sendMessage } = setUp();
  sendMessage('c1', 'hello');
  relay.reject(revoked(OWNER));
  await vi.waitFor(() => expect(ports.revokeIdentity).toHaveBeenCalledOnce());
});

test('a translated text replaces its draft; without a translation nothing is sent', async () => {
  const { state, ports, messages, texts, sendMessageAutoTranslate } = setUp();
  const send = vi.fn();
  const translated = createDeferred<{ translation: string; srcLang: string }>();
  sendMessageAutoTranslate('c1', ' hallo ', () => translated.promise, send);
  expect(texts()).toEqual(['hallo translating']);
  const { ts, order } = messages()[0] ?? {};
  translated.resolve({ translation: 'hello', srcLang: 'de' });
  const options = { originalText: 'hallo', translatedFrom: 'de', ts, order };
  await vi.waitFor(() => expect(send).toHaveBeenCalledExactlyOnceWith('c1', 'hello', options));
  expect(texts()).toEqual([]);
  expect(ports.deleteMessage).toHaveBeenCalledOnce();
  expect(ports.deleteMessage, 'closing the app loses no text').toHaveBeenCalledAfter(send);

  const tooLate = createDeferred<{ translation: string; srcLang: string }>();
  sendMessageAutoTranslate('c1', 'deleted', () => tooLate.promise, send);
  state.replace('c1', (entry) => ({ ...entry, messages: [] }));
  tooLate.resolve({ translation: 'deleted', srcLang: 'de' });
  await tooLate.promise;

  const onError = vi.fn();
  const answers = [Promise.reject(new Error('offline')), Promise.resolve({ translation: ' ' })];
  for (const answer of answers) {
    const translate = () => answer as typeof translated.promise;
    sendMessageAutoTranslate('c1', 'hallo', translate, send, onError);
  }
  await vi.waitFor(() => expect(onError).toHaveBeenCalledTimes(2));
  expect(texts()).toEqual(['hallo translateFailed', 'hallo translateFailed']);
  expect(ports.writeMessage).toHaveBeenLastCalledWith('c1', messages()[1]);
  expect(send).toHaveBeenCalledOnce();
  expect(warn).toHaveBeenCalled();
});
