import { expect, test } from 'vitest';
import { DEVICE, rowId } from '@/services/chat/messages/chat-fixture';
import { didNamed } from '../../../../test/did-named';
import { frameContactCard } from './cards';
import { frameMention, MENTION_ALL, parseMention } from './mentions';
import { ownTextOf, withOwnText } from './own-text';
import { frameReply, parseReply } from './reply';

const quote = { id: rowId(`${DEVICE}:1`), sender: 'Ben', digest: '"hi"' };
const reply = frameReply('see you', quote);
const spans = [
  { did: MENTION_ALL, start: 0, end: 4 },
  { did: 'ben', start: 5, end: 9 },
];
const mention = frameMention('@all @ben hi', spans);

test('only what the author typed is shown for editing', () => {
  const bodies = [
    'plain',
    reply,
    mention,
    frameContactCard({ did: didNamed('ben') }),
    '\0\0other:{}',
  ];
  expect(bodies.map(ownTextOf)).toEqual(['plain', 'see you', '@all @ben hi', '', '']);
});

test('an edit keeps what the text stands in', () => {
  expect(withOwnText('plain', ' new ')).toBe(' new ');
  expect(parseReply(withOwnText(reply, 'say "hi"\n'))).toEqual({ text: 'say "hi"', quote });
  expect(parseMention(withOwnText(mention, 'hi @ben'))).toEqual({
    text: 'hi @ben',
    mentions: [{ did: 'ben', start: 3, end: 7 }],
    all: false,
  });
  expect(withOwnText(mention, 'nobody')).toBe('nobody');
  // An edit that only adds spaces around the text returns the unchanged reply. An edit to nothing
  // but spaces is returned as typed.
  expect(withOwnText(reply, ' see you ')).toBe(reply);
  expect(withOwnText(reply, ' \n')).toBe(' \n');
});
