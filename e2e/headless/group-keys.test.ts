import { bytesToHex } from '@noble/hashes/utils.js';
import { expect } from 'vitest';
import { type Kit, test } from '../kit.ts';
import { join, joinAgain, type Person } from './person.ts';

const SLOW = { timeout: 60_000 };

const epochsOf = async ({ phone }: Person, groupId: string) =>
  (await phone.groupSecrets(groupId)).keys.map(({ epoch }) => epoch);

/** The first person creates a group. The others join it and receive its key. */
async function gather(kind: string, [owner, ...others]: [Person, ...Person[]]) {
  const groupId = await (kind === 'normal'
    ? owner.phone.makeGroup('Walks')
    : owner.phone.makePrivateGroup('Masks'));
  const link = await owner.phone.inviteTo(groupId);
  for (const person of others) {
    await person.phone.joinGroup(link);
    await expect.poll(() => epochsOf(person, groupId), SLOW).not.toEqual([]);
  }
  return { groupId, link };
}

/**
 * Signs the group's owner in on another phone, and waits until that has the group's key. If a key
 * is missing later, the phone replaces it after a second instead of half a minute.
 */
async function joinWithKeys(startPhone: Kit['startPhone'], name: string, groupId: string) {
  const config = { GROUP_REKEY_FALLBACK_MS: 1000 };
  const person = await joinAgain((phone) => startPhone(phone, config), name);
  await expect.poll(() => epochsOf(person, groupId), SLOW).not.toEqual([]);
  return person;
}

test.for([
  { kind: 'normal', GROUP_KEY_STEP: true },
  { kind: 'private', GROUP_KEY_STEP: true },
  { kind: 'normal', GROUP_KEY_STEP: false },
  { kind: 'private', GROUP_KEY_STEP: false },
])(
  'a removal that was cut off is finished at the next start (%o)',
  async (mode, { startPhone }) => {
    const { kind, GROUP_KEY_STEP } = mode;
    const start = (name: string) => startPhone(name, { GROUP_KEY_STEP });
    const name = `${kind}-${GROUP_KEY_STEP}`;
    const people = await join(start, `ann-${name}`, `ben-${name}`, `cat-${name}`);
    const [ann, ben, cat] = people;
    const { groupId, link } = await gather(kind, people);
    const { identity } = await cat.phone.groupSecrets(groupId);
    const before = Math.max(...(await epochsOf(ann, groupId)));

    await ben.phone.stop();
    await ann.phone.stopAtAnswer('/members/update', 'OP_REMOVE');
    const member = identity ? bytesToHex(identity.sign.publicKey) : cat.did;
    ann.phone.removeFromGroup(groupId, member).catch(() => {});
    await ann.phone.ended;
    await ann.phone.start();
    const newest = async () => Math.max(...(await epochsOf(ann, groupId)));
    await expect.poll(newest, SLOW).toBeGreaterThan(before);

    await ann.phone.write(groupId, 'among ourselves');
    await ben.phone.start();
    await ben.phone.received(groupId, 'among ourselves');
    await cat.phone.sync();
    expect((await cat.phone.talk(groupId)).map(({ text }) => text)).not.toContain(
      'among ourselves',
    );
    expect(await epochsOf(cat, groupId)).not.toContain(await newest());
    // In a normal group, only the owner's approval would keep Cat out.
    if (kind === 'private') await expect(cat.phone.joinGroup(link)).rejects.toThrow();
  },
);

test.for(['normal', 'private'])(
  'after a removal in a %s group, texts wait until any device of the owner has made the new key',
  async (kind, { startPhone }) => {
    const people = await join(startPhone, `lea-${kind}`, `max-${kind}`, `ned-${kind}`);
    const [lea, max, ned] = people;
    const { groupId } = await gather(kind, people);
    const { identity } = await ned.phone.groupSecrets(groupId);
    const other = await joinWithKeys(startPhone, `lea-${kind}`, groupId);

    await lea.phone.stopAtAnswer('/members/update', 'OP_REMOVE');
    const member = identity ? bytesToHex(identity.sign.publicKey) : ned.did;
    lea.phone.removeFromGroup(groupId, member).catch(() => {});
    await lea.phone.ended;
    // Max's app may not know yet that Ned was removed. After a restart, it asks the store before it
    // sends a text.
    await max.phone.stop();
    await max.phone.start();
    await max.phone.write(groupId, 'among ourselves');
    await expect.poll(() => max.phone.log(), SLOW).toContain('ERR_GROUP_KEY_REPLACED');
    await max.phone.stop();
    await max.phone.start();

    await other.phone.received(groupId, 'among ourselves');
    const newest = Math.max(...(await epochsOf(max, groupId)));
    expect(await epochsOf(ned, groupId)).not.toContain(newest);
    await ned.phone.sync();
    expect((await ned.phone.talk(groupId)).map(({ text }) => text)).not.toContain(
      'among ourselves',
    );
  },
);

test.for(['normal', 'private'])(
  'nothing is written in a %s group while its store begins no epoch for a removal',
  async (kind, { network, startPhone }) => {
    const people = await join(startPhone, `gil-${kind}`, `hal-${kind}`, `ivy-${kind}`);
    const [gil, hal, ivy] = people;
    const { groupId } = await gather(kind, people);
    const { identity } = await ivy.phone.groupSecrets(groupId);
    const before = await epochsOf(gil, groupId);
    const old = { updatedEpoch: `${Math.max(...before)}` };
    const endLie = network.lie('/members/update', (reply) => ({ ...reply, ...old }));
    const member = identity ? bytesToHex(identity.sign.publicKey) : ivy.did;
    await expect(gil.phone.removeFromGroup(groupId, member)).rejects.toThrow();
    await gil.phone.write(groupId, 'among ourselves');
    await expect.poll(() => gil.phone.log(), SLOW).toContain('[group] 发送失败');
    expect(await epochsOf(gil, groupId)).toEqual(before);

    endLie();
    await hal.phone.received(groupId, 'among ourselves');
    const newest = Math.max(...(await epochsOf(gil, groupId)));
    expect(await epochsOf(ivy, groupId)).not.toContain(newest);
    expect((await ivy.phone.talk(groupId)).map(({ text }) => text)).not.toContain(
      'among ourselves',
    );
  },
);

test.for(['normal', 'private'])(
  'whoever joins a %s group while its owner is away gets the keys from others',
  async (kind, { startPhone }) => {
    const people = await join(startPhone, `dan-${kind}`, `eve-${kind}`);
    const [dan, eve] = people;
    const [fay] = await join(startPhone, `fay-${kind}`);
    const { groupId, link } = await gather(kind, people);
    await dan.phone.stop();
    await fay.phone.joinGroup(link);
    await expect.poll(() => epochsOf(fay, groupId), SLOW).toEqual([3]);
    await fay.phone.write(groupId, 'nobody home?');
    await eve.phone.received(groupId, 'nobody home?');
    await dan.phone.start();
    await dan.phone.received(groupId, 'nobody home?');
  },
);

test.for(['normal', 'private'])(
  'an owner of a %s group who has lost their phone gets the key from a member',
  async (kind, { startPhone }) => {
    const people = await join(startPhone, `kai-${kind}`, `lia-${kind}`);
    const [kai, lia] = people;
    const { groupId } = await gather(kind, people);
    await kai.phone.stop();
    const { phone: other } = await joinAgain(startPhone, `kai-${kind}`);
    // If the new phone replaced the key instead, this text could never be read there.
    await lia.phone.write(groupId, 'is it you?');
    await other.received(groupId, 'is it you?');
    await other.write(groupId, 'from my new phone');
    await lia.phone.received(groupId, 'from my new phone');
  },
);

test.for(['normal', 'private'])(
  'what the owner of a %s group writes with a made-up key arrives, once',
  async (kind, { startPhone }) => {
    const people = await join(startPhone, `gus-${kind}`, `ida-${kind}`, `jon-${kind}`);
    const [gus, ida, jon] = people;
    const { groupId } = await gather(kind, people);
    await gus.phone.stop();
    await ida.phone.stop();
    await jon.phone.makeUpKeys(groupId);
    const { phone: other } = await joinWithKeys(startPhone, `gus-${kind}`, groupId);
    await other.write(groupId, 'from my new phone');
    await jon.phone.received(groupId, 'from my new phone');

    await ida.phone.start();
    await ida.phone.write(groupId, 'is anybody there?');
    await ida.phone.received(groupId, 'from my new phone');
    await other.received(groupId, 'is anybody there?');
    for (const phone of [ida.phone, other]) {
      const texts = (await phone.talk(groupId)).map(({ text }) => text);
      expect(texts.filter((text) => text === 'from my new phone')).toHaveLength(1);
    }
  },
);
