import { expect } from 'vitest';
import { test } from '../kit.ts';
import { join } from './person.ts';

const SLOW = { timeout: 60_000 };

test('what the owner wrote with a made-up key goes out again once their other phone names the true one', async ({
  startPhone,
}) => {
  const [ann, ben, mallory] = await join(startPhone, 'ann', 'ben', 'mallory');
  const groupId = await ann.phone.makeGroup('Walks', [ben.did, mallory.did]);
  await ann.phone.write(groupId, 'welcome');
  for (const { phone } of [ben, mallory]) await phone.received(groupId, 'welcome');
  for (const { phone } of [ann, ben]) await phone.stop();
  await mallory.phone.makeUpKeys(groupId);
  const newPhone = await startPhone('new');
  await newPhone.recover('google', 'ann@example.com');
  await expect.poll(async () => (await newPhone.groupSecrets(groupId)).keys, SLOW).toHaveLength(1);
  await newPhone.write(groupId, 'from my new phone');
  await mallory.phone.received(groupId, 'from my new phone');

  // Now one member stands for each key. The new phone already has both when the old one decides.
  await ben.phone.start();
  await ben.phone.write(groupId, 'hello');
  await newPhone.received(groupId, 'hello');
  await ann.phone.start();
  for (const { phone } of [ann, ben]) await phone.received(groupId, 'from my new phone');
});
