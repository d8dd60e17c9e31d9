import { expect, test } from 'vitest';
import type { PeerPresence } from '@/services/store/peer-presence';
import { type LastSeenSortKey, sortByLastSeen } from './last-seen-order';

const seen = (coarse: PeerPresence['coarse'], visible = true) => ({ coarse, visible });

test('whoever was here last comes first, then whom one wrote with, then the name', () => {
  const people: LastSeenSortKey[] = [
    { key: 'online, written to', name: 'x', presence: seen('online'), lastTs: 5 },
    { key: 'online', name: 'x', presence: seen('online') },
    { key: 'recent', name: 'x', presence: seen('recent') },
    { key: 'hidden, written to', name: 'x', presence: seen('online', false), lastTs: 9 },
    { key: 'first of two', name: '安' },
    { key: 'second of two', name: '安' },
    { key: 'last by pinyin', name: '周' },
  ];
  expect(sortByLastSeen(people.toReversed(), (person) => person)).toEqual(people);
});
