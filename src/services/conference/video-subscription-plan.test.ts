import { expect, test } from 'vitest';
import { diffSubscriptions, planVideoSubscriptions } from './video-subscription-plan';

const SELF = { did: 'me', isSelf: true, videoOn: true, speaking: true };

/** Each letter is a member. Members in upper case are speaking. */
const plan = (dids: string, { mode = 'list' as const, current = '', stageDid = '' } = {}) =>
  planVideoSubscriptions({
    mode: stageDid ? 'stage' : mode,
    stageDid,
    current: [...current],
    members: [
      SELF,
      ...Array.from(dids, (name) => {
        const did = name.toLowerCase();
        return { did, isSelf: false, videoOn: true, speaking: did !== name };
      }),
    ],
  }).map(({ did, quality }) => `${did} ${quality}`);

test.each([
  { members: 'a', expected: ['a high'] },
  { members: 'ab', expected: ['a medium', 'b medium'] },
  { members: 'abcde', expected: ['a high', 'b medium', 'c medium'] },
  { members: 'abCd', current: 'd', expected: ['d high', 'c medium', 'a medium'] },
  { members: 'abcdef', stageDid: 'f', expected: ['f high', 'a low', 'b low', 'c low', 'd low'] },
  { members: 'ab', stageDid: 'without-camera', expected: ['a low', 'b low'] },
])('$members, stage "$stageDid", now "$current": $expected', ({ members, expected, ...view }) => {
  expect(plan(members, view)).toEqual(expected);
});

test('only what changes is asked for', () => {
  const before = [
    { did: 'a', quality: 'high' },
    { did: 'b', quality: 'medium' },
    { did: 'c', quality: 'medium' },
  ] as const;
  const next = [
    { did: 'a', quality: 'medium' },
    { did: 'b', quality: 'medium' },
  ] as const;
  expect(diffSubscriptions(before, next)).toEqual({ subscribe: [next[0]], unsubscribe: ['c'] });
});
