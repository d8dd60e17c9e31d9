import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { identityCaption } from './identity-captions';
import { rowMenuTop } from './identity-menu-top';

const DID = canonicalDid('ab'.repeat(16));

test.each([
  [
    { nickname: 'Ada', username: 'ada99' },
    { label: 'Ada', sub: '@ada99', subIsDid: false },
  ],
  [{ nickname: 'Ada' }, { label: 'Ada', sub: 'aba…bab', subIsDid: true }],
  [{ username: 'ada99' }, { label: '@ada99', sub: 'aba…bab', subIsDid: true }],
  [{}, { label: 'aba…bab', sub: undefined, subIsDid: false }],
])('%o is called %o', (profile, caption) => {
  expect(identityCaption(DID, profile)).toMatchObject(caption);
});

test.each([
  [650, 706],
  [700, 612],
])('the menu of a row at %i stands at %i', (rowTop, top) => {
  const insets = { top: 59, bottom: 34 };
  expect(rowMenuTop({ rowTop, rowHeight: 64, windowHeight: 874, insets })).toBe(top);
});
