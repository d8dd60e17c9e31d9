import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { Contact } from '@/services/contacts/contact-types';
import {
  contactSections,
  contactSlotLengths,
  filterContacts,
  trackedSection,
} from './contact-sections';

const contact = (digit: string, fields: Partial<Contact> = {}): Contact => ({
  ...{ did: canonicalDid(digit.repeat(32)), state: 'single', addedAt: 1 },
  ...fields,
});

const people = [
  contact('a', { remark: 'Ann' }),
  contact('b', { nickname: 'xAby' }),
  contact('c', { username: 'cy' }),
];

test.each([
  ['  ', 3],
  [' AB ', 1],
  ['aaaa', 1],
  ['@Cy', 1],
  ['zz', 0],
])('a search for %j finds %i', (query, count) => {
  expect(filterContacts(people, query)).toHaveLength(count);
});

test('rows and letters take the room that the list draws', () => {
  const options = {
    presence: new Map(),
    lastTs: new Map(),
    nameOf: (c: Contact) => c.remark ?? 'B',
  };
  const byName = contactSections(people, { mode: 'name', ...options });
  expect(byName.map(({ title }) => title)).toEqual(['A', 'B']);
  expect(contactSlotLengths(byName, 'name')).toEqual([28.6, 80, 0, 48.6, 84, 80, 0]);
  const bySeen = contactSections(people, { mode: 'lastSeen', ...options });
  expect(contactSlotLengths(bySeen, 'lastSeen')).toEqual([0, 80, 80, 80, 0]);
  expect(contactSections([], { mode: 'lastSeen', ...options })).toEqual([]);
});

test.each([
  ['at the top', 0, null, 0],
  ['where the second begins', 99, null, 1],
  ['at the end', 250, null, 2],
  ['at the end, after a jump to the second', 250, 1, 1],
  ['scrolled on after a jump', 40, 1, 0],
])('%s', (_, y, pending, section) => {
  const starts = pending === null ? [0, 100, 400] : [0, 300, 400];
  expect(trackedSection({ y, maxY: 250, starts, pending })).toBe(section);
});
