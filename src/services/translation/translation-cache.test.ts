import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { deleteConversation, upsertConversation, upsertMessage } from '@/services/chat/chat-dao';
import { frameMention } from '@/services/chat/codecs/mentions';
import { chat, rowId } from '@/services/chat/messages/chat-fixture';
import { openAccountDb } from '@/state/db/account-db';
import { translationsOf } from './translation-cache';

const hello = { translation: 'Hallo', srcLang: 'en' };

async function setUp(text = 'Hello') {
  const db = await openAccountDb(canonicalDid('a'.repeat(32)));
  await upsertConversation(db, chat({ id: 'c' }), 1);
  const message = { id: rowId('m'), text, ts: 1, fromMe: false };
  await upsertMessage(db, 'c', message);
  const kept = (changes = {}) => {
    const found = translationsOf({ ...message, ...changes });
    if (!found) throw new Error('no database is open');
    return found;
  };
  return { db, message, kept };
}

test('keeps one translation for each language, of the service that made it', async () => {
  const { kept } = await setUp(frameMention('Hello @Ann', [{ did: 'ann', start: 6, end: 10 }]));
  const { get, put } = kept();
  await put('pralwen', 'de', hello);
  await put('pralwen', 'fr', { translation: 'Salut', srcLang: '' });
  expect(await get('pralwen', 'de')).toEqual(hello);
  expect(await get('pralwen', 'fr')).toEqual({ translation: 'Salut', srcLang: '' });
  expect(await get('thirdparty', 'de')).toBeNull();
  await put('thirdparty', 'de', hello);
  expect(await get('pralwen', 'de')).toBeNull();
});

test('an edit ends it, also while the old text is still being translated', async () => {
  const { db, message, kept } = await setUp();
  await kept().put('pralwen', 'de', hello);
  await upsertMessage(db, 'c', { ...message, reactions: { me: ['👍'] } });
  expect(await kept().get('pralwen', 'de')).toEqual(hello);

  await upsertMessage(db, 'c', { ...message, text: 'Bye' });
  expect(await kept({ text: 'Bye' }).get('pralwen', 'de')).toBeNull();
  await kept().put('pralwen', 'de', hello);
  await upsertMessage(db, 'c', message);
  expect(await kept().get('pralwen', 'de')).toBeNull();
});

test('nothing of a deleted conversation stays', async () => {
  const { db, kept } = await setUp();
  await kept().put('pralwen', 'de', hello);
  await deleteConversation(db, 'c');
  expect(await db.getAllAsync('SELECT * FROM message_translation')).toEqual([]);
});
