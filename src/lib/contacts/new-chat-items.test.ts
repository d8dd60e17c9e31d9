import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { Contact } from '@/services/contacts/contact-types';
import { newChatItems } from './new-chat-items';

const did = (digit: string) => canonicalDid(digit.repeat(32));
const ann: Contact = { did: did('a'), state: 'single', addedAt: 1, nickname: 'Annabel' };
const ben: Contact = {
  did: did('b'),
  state: 'blocked',
  addedAt: 2,
  remark: 'Ben',
  username: 'benny',
};
const hits = [{ did: did('a') }, { did: did('c') }];

const ACTIONS = ['a-group', 'a-private', 'a-contact', 'div'];
const [A, B, C] = ['a', 'b', 'c'].map((digit) => digit.repeat(32)) as [string, string, string];

test.each([
  { query: ' ', isSearching: false, ids: [...ACTIONS, `c-${A}`, `c-${B}`] },
  { query: 'EN', isSearching: false, ids: ['h-local', `c-${B}`, 'h-min'] },
  { query: 'annab', isSearching: true, ids: ['h-local', `c-${A}`, 'h-global', 'loading'] },
  { query: 'Annab ', isSearching: false, ids: ['h-local', `c-${A}`, 'h-global', `g-${C}`] },
  // The name server may find a contact by a name that isn't stored on this device.
  { query: 'xxxxx', isSearching: false, ids: ['h-global', `g-${A}`, `g-${C}`] },
  { query: C.toUpperCase(), isSearching: true, ids: ['startdid', 'h-global', 'loading'] },
  { query: did('A'), isSearching: true, ids: ['h-global', 'loading'] },
])('"$query" lists $ids', ({ query, isSearching, ids }) => {
  const items = newChatItems({ query, contacts: [ann, ben], hits, isSearching });
  expect(items.map(({ id }) => id)).toEqual(ids);
});

test('nothing is left to show when nobody was found', () => {
  const search = { contacts: [ann], hits: [], isSearching: false };
  expect(newChatItems({ query: 'nobody', ...search })).toEqual([]);
});
