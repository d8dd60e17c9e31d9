import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDeferred, type Deferred } from '@/lib/deferred';
import { canonicalDid } from '@/lib/did';
import type { ChatMessage } from '@/services/chat/chat-records';
import { frameContactCard } from '@/services/chat/codecs/cards';
import { frameReply } from '@/services/chat/codecs/reply';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { DEFAULT_TRANSLATE_PREFS } from './create-translate-preferences';
import { TranslationError, type TranslationResult } from './translation-dispatcher';
import { createMessageTranslationSession, entryOf } from './translation-session';

const prefs = { ...DEFAULT_TRANSLATE_PREFS, receiveOn: true };
const messageWith = (text: string, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  ...{ id: rowId('m'), ts: 1, text, fromMe: false },
  ...rest,
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  const asked: (Deferred<TranslationResult> & { text: string })[] = [];
  const session = createMessageTranslationSession({
    translateOnce({ text }) {
      const answer = createDeferred<TranslationResult>();
      asked.push({ text, ...answer });
      return answer.promise;
    },
    translationsOf: () => null,
    pushLog: vi.fn(),
  });
  return {
    ...{ session, asked },
    shown: (message: ChatMessage) => entryOf(session.entries.get(), message)?.view,
  };
}
const settle = () => vi.advanceTimersByTimeAsync(0);

test('each text is translated by itself once, and only what people wrote', async () => {
  const { session, asked, shown } = setUp();
  const quote = { id: rowId('q'), sender: 'Ben', digest: 'secret' };
  const reply = messageWith(frameReply('Hello', quote));
  const card = messageWith(frameContactCard({ did: canonicalDid('a'.repeat(32)), name: 'Ann' }));
  const call = { mediaType: 'audio', result: 'missed', durationMs: 0 } as const;
  for (const message of [
    reply,
    reply,
    card,
    messageWith('Missed call', { call }),
    messageWith('Hi', { fromMe: true }),
    messageWith(' '),
  ]) {
    session.autoTranslate(message, prefs);
  }
  session.autoTranslate(reply, { ...prefs, receiveOn: false });
  expect(asked.map(({ text }) => text)).toEqual(['Hello']);
  expect(shown(reply)).toBeNull();
  await vi.advanceTimersByTimeAsync(300);
  expect(shown(reply)?.status).toBe('翻译中…');

  asked[0]?.resolve({ translation: '你好', srcLang: 'en' });
  await settle();
  expect(shown(reply)).toMatchObject({ top: 'Hello', bottom: '你好', from: '英语', status: '' });
});

test('what needs no translation is shown only to those who ask', async () => {
  const { session, asked, shown } = setUp();
  const message = messageWith('你好');
  const none = { translation: null, srcLang: 'zh-Hans' };
  session.autoTranslate(message, prefs);
  asked[0]?.resolve(none);
  await vi.advanceTimersByTimeAsync(300);
  session.autoTranslate(message, prefs);
  expect(shown(message)).toBeNull();
  expect(asked).toHaveLength(1);

  session.translate(message, prefs);
  session.translate(message, prefs);
  expect(asked).toHaveLength(2);
  asked[1]?.resolve(none);
  await settle();
  expect(shown(message)).toMatchObject({ bottom: '你好', from: '简体中文' });
});

test('what comes back as it was isn’t shown twice', async () => {
  const { session, asked, shown } = setUp();
  const message = messageWith('OK');
  session.autoTranslate(message, prefs);
  asked[0]?.resolve({ translation: 'OK', srcLang: 'en' });
  await settle();
  expect(shown(message)).toBeNull();
});

test('an edited message never shows the translation of its former text', async () => {
  const { session, asked, shown } = setUp();
  const [before, after] = [messageWith('Hello'), messageWith('Bye')];
  session.autoTranslate(before, prefs);
  session.autoTranslate(after, prefs);
  asked[1]?.resolve({ translation: '再见', srcLang: 'en' });
  await settle();
  asked[0]?.resolve({ translation: '你好', srcLang: 'en' });
  await vi.advanceTimersByTimeAsync(300);
  expect(shown(after)?.bottom).toBe('再见');
  expect(shown(before)).toBeUndefined();
});

test('a failure leaves the text, and is tried again only by hand', async () => {
  const { session, asked, shown } = setUp();
  const message = messageWith('Hello');
  const failure = new TranslationError('pralwen', 'ERR_TIMEOUT', 'late');
  session.autoTranslate(message, prefs);
  asked[0]?.reject(failure);
  await settle();
  expect(shown(message)).toMatchObject({ top: 'Hello', status: '翻译失败', packLink: false });
  session.autoTranslate(message, prefs);
  expect(asked).toHaveLength(1);

  const byHand = session.translate(message, prefs);
  asked[1]?.reject(failure);
  await expect(byHand).rejects.toBe(failure);
});
