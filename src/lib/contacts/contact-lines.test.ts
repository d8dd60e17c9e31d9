import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { personName } from '@/lib/person-name';
import { contactLines } from './contact-lines';

const did = canonicalDid(`did:zq:abc${'0'.repeat(26)}def`);

test.each([
  [{ remark: 'Mum', nickname: 'Ann', username: 'ann' }, 'Mum', '@ann'],
  [{ remark: '  ', nickname: ' Ann ' }, 'Ann', 'abc…def'],
  [{ nickname: '', username: 'ann' }, '@ann', 'abc…def'],
  [{ remark: '@ann', username: 'ann' }, '@ann', 'abc…def'],
  [{}, 'abc…def', null],
])('%j is shown as %s, with %s below', (names, title, sub) => {
  expect(contactLines({ did, ...names })).toEqual({ title, sub });
  expect(personName(names, 'abc…def')).toBe(title);
});

test('somebody of whom nothing is known has the fallback for a name', () => {
  expect(personName(undefined, 'abc')).toBe('abc');
});
