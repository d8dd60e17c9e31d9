import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { acctTag, matchAccountOrSole } from './account-tag';

const ANN = canonicalDid('00112233445566778899aabbccddeeff');
const BEN = canonicalDid('ffeeddccbbaa99887766554433221100');
const ANNS_TAG = '9f6cf7487b1b6d05';

test('one identity has one tag', () => {
  expect(acctTag(ANN)).toBe(ANNS_TAG);
});

test.each([
  { name: 'a tag decides', tag: ` ${ANNS_TAG.toUpperCase()} `, dids: [BEN, ANN], to: ANN },
  { name: 'also when it fits nobody', tag: ANNS_TAG, dids: [BEN], active: BEN, to: null },
  { name: 'without a tag the only identity gets it', dids: [BEN], to: BEN },
  { name: 'or else the active one', dids: [ANN, BEN], active: BEN, to: BEN },
  { name: 'but no other', dids: [ANN, BEN], to: null },
  { name: 'nor one that is not here', dids: [], active: BEN, to: null },
])('$name', ({ tag = '', dids, active = null, to }) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(matchAccountOrSole(tag, dids, active)).toBe(to);
});
