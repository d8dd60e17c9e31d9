import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { DEVICE, rowId } from '@/services/chat/messages/chat-fixture';
import { frameContactCard, frameInviteCard } from './cards';
import { frameMedia } from './media-frame';
import { frameMention } from './mentions';
import { frameReply, parseReply, quotedOf } from './reply';
import { searchableText } from './searchable-text';

const ID = 'a'.repeat(32);
const ANN = canonicalDid(ID);
const ref = { ck: 'k', nonce: 'n', sha256: 'd', size: 1 };
const picture = { ref, mime: 'image/jpeg', mediaType: 'image' } as const;
const quote = { id: rowId(`${DEVICE}:1`), sender: 'Ann', digest: 'Hello' };

test.each([
  ['nothing', '', ''],
  ['a text', ' hi ', 'hi'],
  ['a picture', frameMedia({ ...picture, caption: ' Trip ', name: 'a.jpg' }), 'Trip  a.jpg'],
  ['a picture without words', frameMedia(picture), ''],
  ['a contact', frameContactCard({ did: ANN, name: ' Ann ' }), 'Ann'],
  ['a contact without a name', frameContactCard({ did: ANN }), ''],
  ['an invite', frameInviteCard({ gid: ID, ver: 1, name: ' Hikers', count: 1 }), 'Hikers'],
  ['a reply', frameReply(' yes ', quote), 'yes'],
  ['a mention', frameMention('@Ann! ', [{ did: 'a', start: 0, end: 4 }]), '@Ann!'],
  ['a damaged card', '\0\0dcard:{ ', ''],
  ['a text that begins with one NUL', '\0dcard:{"d":"d"} ', '\0dcard:{"d":"d"}'],
])('%s is found by what people read', (_, body, text) => {
  expect(searchableText(body)).toBe(text);
});

test('a reply leads to its message', () => {
  const reply = { text: frameReply('yes', quote) };
  const message = { text: 'Hello' };
  expect(parseReply(reply.text)).toEqual({ text: 'yes', quote });
  expect(quotedOf(reply, new Map([[quote.id, message]]))).toBe(message);
  expect(quotedOf(message, new Map([[quote.id, message]]))).toBeNull();

  expect(parseReply('\0\0reply:{"t":"a","q":{"i":"m","s":7}}')?.quote.sender).toBe('');
  expect(parseReply('\0\0reply:{"t":"a","q":{}}')).toBeNull();
});
