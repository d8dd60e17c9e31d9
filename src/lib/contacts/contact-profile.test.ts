import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { Contact, PeerCard } from '@/services/contacts/contact-types';
import { contactProfile } from './contact-profile';

const did = canonicalDid('a'.repeat(32));
const contact = (names: Partial<Contact>): Contact => ({
  did,
  state: 'single',
  addedAt: 0,
  ...names,
});

test.each<[string, Contact | undefined, PeerCard, string[]]>([
  ['a remark', contact({ remark: 'Ben', username: 'b' }), {}, ['contact', 'Ben', '@b']],
  ['a remark only', contact({ remark: 'Ben' }), {}, ['contact', 'Ben', 'aaa…aaa']],
  ['a username', contact({ username: 'b' }), {}, ['contact', '@b', 'aaa…aaa']],
  ['nothing', contact({}), {}, ['contact', 'aaa…aaa', 'aaa…aaa']],
  ['a block', contact({ state: 'blocked' }), { nickname: 'B' }, ['blocked', 'B', 'aaa…aaa']],
  ['a card', undefined, { nickname: 'B', username: 'b' }, ['stranger', 'B', '@b']],
])('somebody with %s', (_, known, card, [relation, title, subtitle]) => {
  expect(contactProfile(did, known, card)).toMatchObject({ relation, title, subtitle });
});
