import { bytesToHex } from '@noble/hashes/utils.js';
import { expect } from 'vitest';
import { test } from '../kit.ts';
import { SLOW } from './callers.ts';
import { join, joinAgain } from './person.ts';
import type { HeadlessPhone } from './start-phone.ts';

test('whoever comes into a private group, or comes back, reads its announcement', async ({
  startPhone,
}) => {
  const [ann, ben, cat] = await join(startPhone, 'ann', 'ben', 'cat');
  const { phone: tablet } = await joinAgain(startPhone, 'ann');
  const masks = await ann.phone.makePrivateGroup('Masks');
  const keysOn = async (phone: HeadlessPhone) => (await phone.groupSecrets(masks)).keys;
  // A tablet without a key can't answer Ben's request for one, with which it would also derive the
  // key from his joining. It would then do so only at its next sync.
  await expect.poll(() => keysOn(tablet), SLOW).not.toEqual([]);
  await ben.phone.joinGroup(await ann.phone.inviteTo(masks));
  await expect.poll(() => keysOn(ben.phone), SLOW).not.toEqual([]);
  const readOn = async (phone: HeadlessPhone) => {
    await phone.glanceAtGroup(masks);
    return phone.announcement(masks);
  };
  await ann.phone.announce(masks, 'At nine');
  for (const phone of [ben.phone, tablet]) {
    await expect.poll(() => readOn(phone), SLOW).toBe('At nine');
  }

  // Ann's tablet removes Ben, whom the group knows by his signing key. The group gets a new key,
  // with which the tablet encrypts "At nine" again, so that later members can read it.
  const { identity } = await ben.phone.groupSecrets(masks);
  await tablet.removeFromGroup(masks, bytesToHex(identity?.sign.publicKey ?? new Uint8Array()));
  await expect.poll(() => tablet.log(), SLOW).toContain('已重封公告');
  const newLink = await tablet.inviteTo(masks);
  for (const { phone } of [ben, cat]) {
    await phone.joinGroup(newLink);
    await expect.poll(() => readOn(phone), SLOW).toBe('At nine');
  }
});
