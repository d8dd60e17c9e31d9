import { beforeEach, expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { canonicalDid, type Did } from '@/lib/did';
import { usePersonAvatar, usePersonName, usePersonNameResolver } from './use-person';

const [ME, FRIEND, STRANGER, NAMELESS, UNKNOWN] = [1, 2, 3, 4, 5].map((digit) =>
  canonicalDid(String(digit).repeat(32)),
) as [Did, Did, Did, Did, Did];

const contacts = new Map([
  [FRIEND.slice(7), { did: FRIEND, remark: ' 老林 ', nickname: '林晚秋' }],
  [NAMELESS.slice(7), { did: NAMELESS }],
  // A remark about one's own identity isn't used as a name.
  [ME.slice(7), { did: ME, remark: '备用机' }],
]);
const cards = new Map([
  [STRANGER, { username: 'grace', avatarRef: 'builtin:mood-01' }],
  [NAMELESS, { nickname: '隐藏' }],
]);
const misses = vi.hoisted(() => [] as string[]);

vi.mock('@/state/chats', () => ({ useAuth: () => ({ did: ME }) }));
vi.mock('@/state/my-profile', () => ({
  useMyProfile: () => ({ nickname: '我自己', avatarRef: 'builtin:clay-02' }),
}));
vi.mock('@/state/contacts', () => ({
  useContact: (did: string) => contacts.get(did.slice(7)),
  useContactMap: () => contacts,
}));
vi.mock('@/services/contacts/peer-profiles', () => ({
  getPeerCard: (did: Did) => cards.get(did),
  notePeerCardMiss: (did: string) => misses.push(did),
  usePeerCardsVersion: () => 0,
  usePeerCard: (did: Did, enabled: boolean) => (enabled ? cards.get(did) : undefined),
  usePeerAvatarRef: (did: Did, enabled: boolean) =>
    enabled ? cards.get(did)?.avatarRef : undefined,
}));

beforeEach(() => {
  misses.length = 0;
});

test.each([
  { who: 'a contact', did: FRIEND, name: '老林' },
  { who: 'somebody with a card', did: STRANGER, name: '@grace' },
  { who: 'a contact without names', did: NAMELESS, name: '444…444' },
  { who: 'oneself', did: ME, name: '我自己' },
  { who: 'somebody unknown', did: UNKNOWN, name: '555…555' },
  { who: 'nobody', did: null, name: '' },
])('$who is called "$name"', async ({ did, name }) => {
  const one = await renderHook(() => usePersonName(did));
  expect(one.result.current).toBe(name);
  const many = await renderHook(() => usePersonNameResolver());
  expect(many.result.current(did)).toBe(name);
  expect(misses).toEqual(did === UNKNOWN ? [UNKNOWN] : []);
});

test('a fallback stands in for the DID only', async () => {
  const names = await renderHook(() => [usePersonName(UNKNOWN, ''), usePersonName(FRIEND, '对方')]);
  expect(names.result.current).toEqual(['', '老林']);
});

test('one’s own picture comes from the own profile', async () => {
  const own = await renderHook(() => usePersonAvatar(ME));
  expect(own.result.current).toEqual({ did: ME, avatarRef: 'builtin:clay-02' });
  const other = await renderHook(() => usePersonAvatar(STRANGER));
  expect(other.result.current).toEqual({ did: STRANGER, avatarRef: 'builtin:mood-01' });
});
