import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { diffSubscriptions, planVideoSubscriptions } from './video-subscription-plan';

const didOf = (letter: string) => canonicalDid(letter.repeat(32));
const SELF = { did: didOf('0'), isSelf: true, videoOn: true, speaking: true };

/** Each letter is a member. Members in upper case are speaking. */
const plan = (letters: string, { mode = 'list' as const, current = '', stage = '' } = {}) =>
  planVideoSubscriptions({
    mode: stage ? 'stage' : mode,
    stageDid: stage ? didOf(stage) : null,
    current: Array.from(current, didOf),
    members: [
      SELF,
      ...Array.from(letters, (letter) => {
        const speaking = letter !== letter.toLowerCase();
        return { did: didOf(letter), isSelf: false, videoOn: true, speaking };
      }),
    ],
  }).map(({ did, quality }) => `${did.at(-1)} ${quality}`);

test.each([
  { members: 'a', expected: ['a high'] },
  { members: 'ab', expected: ['a medium', 'b medium'] },
  { members: 'abcde', expected: ['a high', 'b medium', 'c medium'] },
  { members: 'abCd', current: 'd', expected: ['d high', 'c medium', 'a medium'] },
  { members: 'abcdef', stage: 'f', expected: ['f high', 'a low', 'b low', 'c low', 'd low'] },
  { members: 'ab', stage: '9', expected: ['a low', 'b low'] },
])('$members, stage "$stage", now "$current": $expected', ({ members, expected, ...view }) => {
  expect(plan(members, view)).toEqual(expected);
});

test('only what changes is asked for', () => {
  const before = [
    { did: didOf('a'), quality: 'high' },
    { did: didOf('b'), quality: 'medium' },
    { did: didOf('c'), quality: 'medium' },
  ] as const;
  const next = [
    { did: didOf('a'), quality: 'medium' },
    { did: didOf('b'), quality: 'medium' },
  ] as const;
  expect(diffSubscriptions(before, next)).toEqual({
    subscribe: [next[0]],
    unsubscribe: [didOf('c')],
  });
});
