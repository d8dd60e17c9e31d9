import { expect, test, vi } from 'vitest';
import { acctTag, matchAccountOrSole } from './account-tag';

const ANN = 'did:zq:00112233445566778899aabbccddeeff';
const BEN = 'did:zq:ffeeddccbbaa99887766554433221100';
const ANNS_TAG = '9f6cf7487b1b6d05';

test('one identity has one tag, however it is written', () => {
  expect(acctTag(ANN)).toBe(ANNS_TAG);
  expect(acctTag(ANN.slice(7).toUpperCase())).toBe(ANNS_TAG);
  expect(() => acctTag('ann')).toThrow('不是合法 DID');
});

test.each([
  { name: 'a tag decides', tag: ` ${ANNS_TAG.toUpperCase()} `, dids: [BEN, ANN], to: ANN },
  { name: 'also when it fits nobody', tag: ANNS_TAG, dids: [BEN], active: BEN, to: null },
  { name: 'a broken identity in the list harms nobody', tag: ANNS_TAG, dids: ['x', ANN], to: ANN },
  { name: 'without a tag the only identity gets it', dids: [BEN], to: BEN },
  { name: 'or else the active one', dids: [ANN, BEN], active: BEN, to: BEN },
  { name: 'but no other', dids: [ANN, BEN], to: null },
  { name: 'nor one that is not here', dids: [], active: BEN, to: null },
])('$name', ({ tag = '', dids, active = null, to }) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(matchAccountOrSole(tag, dids, active)).toBe(to);
});
