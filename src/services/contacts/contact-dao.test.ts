import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { openAccountDb } from '@/state/db/account-db';
import { deleteContact, getContactByDid, listContacts, upsertContact } from './contact-dao';
import type { Contact } from './contact-types';

const ANN: Contact = { did: canonicalDid('a'.repeat(32)), state: 'single', addedAt: 1 };
const BEN: Contact = {
  did: canonicalDid('b'.repeat(32)),
  state: 'blocked',
  prevState: 'stranger',
  remark: 'Benny',
  remarkAt: 7,
  nickname: 'Ben',
  username: 'benny',
  avatarRef: 'builtin:mood-01',
  addedAt: 2,
};

test('contacts come back as they were written, the newest first', async () => {
  const db = await openAccountDb(`did:zq:${'0'.repeat(32)}`);
  await upsertContact(db, ANN);
  await upsertContact(db, BEN);
  expect(await listContacts(db)).toEqual([BEN, { ...ANN, remarkAt: 0 }]);

  const { remark: _, ...unnamed } = BEN;
  await upsertContact(db, { ...unnamed, state: 'single', prevState: undefined, addedAt: 99 });
  expect(await getContactByDid(db, BEN.did)).toEqual({
    ...unnamed,
    state: 'single',
    prevState: undefined,
    remark: undefined,
  });

  // An earlier version of the app copied these invalid values from the profile.
  const invalid = { nickname: '\u034F@benny', username: '@benny', avatarRef: 'file:///%' };
  await upsertContact(db, { ...ANN, ...invalid });
  const valid = { nickname: 'benny', username: '' };
  expect(await getContactByDid(db, ANN.did)).toEqual({ ...ANN, ...valid, remarkAt: 0 });
  await deleteContact(db, ANN.did);
  expect(await getContactByDid(db, ANN.did)).toBeNull();
});
