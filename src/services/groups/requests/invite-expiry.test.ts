import { expect, test, vi } from 'vitest';
import { inviteExpiryCanon, parseInviteExpiryState } from './invite-expiry';

const GROUP = 'ab'.repeat(16);
const MAX = `${2n ** 64n - 1n}`;

test.each<[unknown, object]>([
  [{}, { ver: 0, found: false, expiry: 0, revision: '0' }],
  [
    { ver: 2, found: true, expiry: `${Number.MAX_SAFE_INTEGER}`, revision: `0${MAX}` },
    { ver: 2, found: true, expiry: Number.MAX_SAFE_INTEGER, revision: MAX },
  ],
])('%j can be read', (state, read) => {
  expect(parseInviteExpiryState(state, 'x')).toEqual(read);
});

test.each([
  ...[undefined, [], { ver: 1.5 }, { ver: 2 ** 32 }, { found: 'true' }, { expiry: 5 }],
  ...[{ expiry: `${2 ** 53}` }, { revision: null }, { revision: `${2n ** 64n}` }],
])('%j is refused as a whole', (state) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(() => parseInviteExpiryState(state, 'x')).toThrow('x: invalid invite expiry response');
});

test.each([
  ['version', [GROUP, 0, '0', 0], 'ver/expiry'],
  ['time', [GROUP, 1, '0', -1], 'ver/expiry'],
  ['group', ['abc', 1, '0', 0], 'groupId'],
  ['revision', [GROUP, 1, '-1', 0], 'revision'],
] as const)('a wrong %s is never signed', (_, [groupId, ver, revision, expiry], what) => {
  const sign = () => inviteExpiryCanon.update(groupId, ver, revision, expiry, 1);
  expect(sign).toThrow(`invite-expiry: invalid ${what}`);
});
