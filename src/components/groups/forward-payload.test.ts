import { expect, test } from 'vitest';
import { parseContactCard, parseInviteCard } from '@/services/chat/codecs/cards';
import { type ForwardParams, forwardPayload } from './forward-payload';

const DID = `did:zq:${'a'.repeat(32)}`;
const GROUP = 'b'.repeat(32);
const invite: ForwardParams = { gid: GROUP, ver: '3', name: 'Hikers', count: '9' };
const taken = [
  { text: 'one', fwdOf: '1' },
  { text: 'two', fwdOf: '2' },
];

test('chosen messages come before a card, and a card before an invitation', () => {
  const card = { ...invite, cardDid: DID, cardName: 'Ann' };
  expect(forwardPayload({ ...card, forward: '1' }, taken)).toEqual(['one', 'two']);
  expect(forwardPayload(card, taken).map(parseContactCard)).toEqual([{ did: DID, name: 'Ann' }]);
  expect(forwardPayload({}, taken)).toEqual([]);
});

test.each([
  [{ expiry: '0' }, {}],
  [{ expiry: '-5' }, {}],
  [{ expiry: '1700000000000' }, { expiry: 1_700_000_000_000 }],
])('an invitation with %o', (params, fields) => {
  const [text = ''] = forwardPayload({ ...invite, ...params }, []);
  expect(parseInviteCard(text)).toEqual({
    ...{ gid: GROUP, ver: 3, name: 'Hikers', count: 9 },
    ...fields,
  });
});
