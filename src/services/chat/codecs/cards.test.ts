import { expect, test } from 'vitest';
import { frameContactCard, frameInviteCard, parseContactCard, parseInviteCard } from './cards';
import { framePrefix } from './frame';

const contact = (json: string) => parseContactCard(framePrefix('dcard:') + json);
const invite = (json: string) => parseInviteCard(framePrefix('ginv:') + json);

test('cards travel as text', () => {
  expect(frameContactCard({ did: 'did:zq:1', name: 'Ann' })).toBe(
    '\0\0dcard:{"d":"did:zq:1","n":"Ann"}',
  );
  expect(frameContactCard({ did: 'did:zq:1', name: '' })).toBe('\0\0dcard:{"d":"did:zq:1"}');

  const card = { gid: 'g', ver: 2, name: 'Hikers', count: 9, link: 'https://a', expiry: 5 };
  expect(frameInviteCard(card)).toBe(
    '\0\0ginv:{"g":"g","v":2,"n":"Hikers","c":9,"l":"https://a","e":5}',
  );
  expect(parseInviteCard(frameInviteCard(card))).toEqual(card);
});

test.each([
  ['{"d":"did:zq:1","n":""}', { did: 'did:zq:1' }],
  ['{"d":""}', null],
  ['{"d":7}', null],
  ['null', null],
  ['{', null],
])('a contact card of %s', (json, card) => {
  expect(contact(json)).toEqual(card);
});

test.each([
  ['{"g":"g","v":"3","c":"x"}', { ver: 3, count: 0 }],
  ['{"g":"g","v":{"toString":1},"c":1e999,"n":[]}', { ver: 0, count: 0 }],
  ['{"g":"g","e":-5,"l":""}', { ver: 0, count: 0 }],
  ['{"g":"g","e":"9"}', { ver: 0, count: 0 }],
])('an invite card of %s', (json, card) => {
  expect(invite(json)).toEqual({ gid: 'g', name: '', ...card });
});
