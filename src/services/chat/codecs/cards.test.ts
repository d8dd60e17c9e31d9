import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { frameContactCard, frameInviteCard, parseContactCard, parseInviteCard } from './cards';
import { framePrefix } from './frame';

const ID = 'a'.repeat(32);
const DID = canonicalDid(ID);
const contact = (json: string) => parseContactCard(framePrefix('dcard:') + json);
const invite = (json: string) => parseInviteCard(framePrefix('ginv:') + json);

test('cards travel as text', () => {
  expect(frameContactCard({ did: DID, name: 'Ann' })).toBe(`\0\0dcard:{"d":"${DID}","n":"Ann"}`);
  expect(frameContactCard({ did: DID, name: '' })).toBe(`\0\0dcard:{"d":"${DID}"}`);

  const card = { gid: ID, ver: 2, name: 'Hikers', count: 9, link: 'https://a', expiry: 5 };
  expect(frameInviteCard(card)).toBe(
    `\0\0ginv:{"g":"${ID}","v":2,"n":"Hikers","c":9,"l":"https://a","e":5}`,
  );
  expect(parseInviteCard(frameInviteCard(card))).toEqual(card);
});

test.each([
  [`{"d":"${DID}","n":""}`, { did: DID }],
  [`{"d":"${ID.toUpperCase()}","n":{}}`, { did: DID }],
  [`{"d":"${DID}","n":"\u202enna\u202c"}`, { did: DID, name: 'nna' }],
  // Whoever has no username could otherwise look like "@benjamin".
  [`{"d":"${DID}","n":"@benjamin"}`, { did: DID }],
  [`{"d":"${DID}","n":"\u2066 ＠benjamin"}`, { did: DID }],
  [`{"d":"${DID}","n":"﹫benjamin"}`, { did: DID }],
  ['{"d":"__proto__"}', null],
  ['{"d":7}', null],
  ['null', null],
  ['{', null],
])('a contact card of %s', (json, card) => {
  expect(contact(json)).toEqual(card);
});

test.each([
  ['"v":"3","c":"x"', { ver: 3, count: 0 }],
  ['"v":{"toString":1},"c":1e999,"n":[]', { ver: 0, count: 0 }],
  ['"v":-1,"c":1.5,"e":-5,"l":""', { ver: 0, count: 0 }],
  ['"n":"\u202eHikers"', { ver: 0, count: 0, name: 'Hikers' }],
  [`"n":"${'n'.repeat(99)}"`, { ver: 0, count: 0, name: 'n'.repeat(30) }],
])('an invite card with %s', (json, card) => {
  expect(invite(`{"g":"${ID}",${json}}`)).toEqual({ gid: ID, name: '', ...card });
  expect(invite(`{"g":"toString",${json}}`)).toBeNull();
});
