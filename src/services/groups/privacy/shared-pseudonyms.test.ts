import { expect, test } from 'vitest';
import {
  distinctPseudonym,
  noteMembers,
  sharedPseudonyms,
  withDistinctAuthors,
} from './shared-pseudonyms';

const GROUP = 'c0'.repeat(16);
/** Two keys that were chosen so that their five letters in this group are the same. */
const [ANN, LIAR] = ['648', '17e7'].map((end) => end.padStart(64, '0')) as [string, string];
const BEN = '1'.padStart(64, '0');

const textBy = (senderSignPub: string, pseudonym = 'dayrl') => ({ senderSignPub, pseudonym });

test('members with the same letters get more of them, and nobody else does', () => {
  const messages = [textBy(ANN), textBy(BEN, 'vrm64')];
  expect(withDistinctAuthors(GROUP, messages)).toBe(messages);

  const shown = withDistinctAuthors(GROUP, [...messages, textBy(LIAR)]);
  expect(shown.map(({ pseudonym }) => pseudonym)).toEqual(['dayrlxsfek', 'vrm64', 'dayrl3eb6u']);
});

test('the list of members shows it before the second of them has written', () => {
  noteMembers(GROUP, [ANN, BEN, ANN]);
  expect(distinctPseudonym(GROUP, ANN, 'dayrl')).toBe('dayrl');

  noteMembers(GROUP, [ANN, BEN, LIAR]);
  const shared = sharedPseudonyms.get().get(GROUP);
  expect(withDistinctAuthors(GROUP, [textBy(ANN)], shared)).toEqual([textBy(ANN, 'dayrlxsfek')]);
  expect(distinctPseudonym(GROUP, BEN, 'vrm64')).toBe('vrm64');
});
