import { expect } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { test } from '../kit.ts';
import { join, type Person } from './person.ts';

const SLOW = { timeout: 60_000 };

/** The first person creates a group. The others join it and write there. */
async function gather(kind: string, [owner, ...others]: [Person, ...Person[]]) {
  const group = await (kind === 'normal'
    ? owner.phone.makeGroup('Walks')
    : owner.phone.makePrivateGroup('Masks'));
  const link = await owner.phone.inviteTo(group);
  for (const { did, phone } of others) {
    await phone.joinGroup(link);
    await expect.poll(async () => (await phone.groupSecrets(group)).keys, SLOW).not.toEqual([]);
    await phone.write(group, `hello from ${did}`);
    await owner.phone.received(group, `hello from ${did}`);
  }
  return { group, link };
}

test.for(['normal', 'private'])(
  'whoever was away when a %s group was dissolved still gets its last words',
  async (kind, { network, startPhone }) => {
    const people = await join(startPhone, `ann-${kind}`, `ben-${kind}`);
    const [ann, ben] = people;
    const { group } = await gather(kind, people);
    await ben.phone.stop();
    for (const text of ['we move', 'here is the new link']) await ann.phone.write(group, text);
    const statuses = async () => (await ann.phone.talk(group)).map(({ status }) => status);
    await expect.poll(statuses, SLOW).not.toContain('sending');
    await ann.phone.dissolveGroup(group);

    // Ben's phone gets no messages until it has asked the store about the group, so that it first
    // learns that the group is dissolved.
    const allow = network.refuse('/v1/messages');
    const path = kind === 'normal' ? '/v1/groups/get' : '/v1/privacy-groups/get';
    let isAsked = false;
    network.watch(path, () => {
      isAsked = true;
    });
    await ben.phone.start();
    await expect.poll(() => isAsked, SLOW).toBe(true);
    allow();
    await expect.poll(() => ben.phone.myGroups(), SLOW).toEqual([]);
    const texts = async () => (await ben.phone.talk(group)).map(({ text }) => text);
    const lastWords = expect.arrayContaining(['we move', 'here is the new link']);
    await expect.poll(texts, SLOW).toEqual(lastWords);
  },
);

test.for(['normal', 'private'])(
  'what was written without a line reaches those who joined a %s group meanwhile',
  async (kind, { network, startPhone }) => {
    const people = await join(startPhone, `lou-${kind}`, `mia-${kind}`);
    const [, mia] = people;
    const [noah] = await join(startPhone, `noah-${kind}`);
    const { group, link } = await gather(kind, people);
    const bringBack = await network.takeAway('relay');
    await mia.phone.write(group, 'from the tunnel');
    await noah.phone.joinGroup(link);
    // Waits until sending has failed. An attempt that is still running could succeed with the old
    // key after the relay is back.
    await expect.poll(() => mia.phone.log(), SLOW).toContain('[group] 发送失败');
    await bringBack();
    const texts = async () => (await noah.phone.talk(group)).map(({ text }) => text);
    await expect.poll(texts, SLOW).toContain('from the tunnel');
  },
);

test.for(['normal', 'private'])(
  'a text to a %s group has its tick once the store has answered, also after a restart',
  async (kind, { network, startPhone }) => {
    const people = await join(startPhone, `pia-${kind}`, `quy-${kind}`);
    const [pia, quy] = people;
    const { group } = await gather(kind, people);
    const status = async () => (await quy.phone.talk(group)).at(-1)?.status;
    await expect.poll(status, SLOW).toBe('sent');
    const bringBack = await network.takeAway('servers');
    await quy.phone.write(group, 'is anybody there?');
    await pia.phone.received(group, 'is anybody there?');
    expect(await status()).toBe('sending');
    await quy.phone.stop();
    await bringBack();
    await quy.phone.start();
    await expect.poll(status, SLOW).toBe('sent');
  },
);

test('all of many who are added at once read what is written after that', async ({
  startPhone,
}) => {
  const [ann, ben, zoe] = await join(startPhone, 'ann-many', 'ben-many', 'zoe-many');
  const { group } = await gather('normal', [ann, ben]);
  await ben.phone.stop();
  const others = Array.from({ length: 70 }, (_, n) => canonicalDid(`${n}`.padStart(32, 'a')));
  await ann.phone.addToGroup(group, ...others, zoe.did);
  await ann.phone.write(group, 'welcome');
  await zoe.phone.received(group, 'welcome');

  // Everybody who has the newest key is offline, so nobody can send it to Ben.
  await Promise.all([ann, zoe].map(({ phone }) => phone.stop()));
  await ben.phone.start();
  await ben.phone.write(group, 'so many of you');
  await expect.poll(async () => (await ben.phone.talk(group)).at(-1)?.status, SLOW).toBe('sent');
  await zoe.phone.start();
  await zoe.phone.received(group, 'so many of you');
});
