import { expect } from 'vitest';
import { test } from '../kit.ts';
import { join } from './person.ts';

test('two phones talk, and both know it all after a restart', async ({ startPhone }) => {
  const [ann, ben] = await Promise.all([startPhone('ann'), startPhone('ben')]);
  const [annDid, benDid] = await Promise.all([
    ann.create('google', 'ann@example.com'),
    ben.create('google', 'ben@example.com'),
  ]);
  await ann.write(benDid, 'Hello Ben');
  await expect.poll(() => ben.talk(annDid)).toMatchObject([{ fromMe: false, text: 'Hello Ben' }]);
  await ben.write(annDid, 'Hello Ann');
  await ben.open(annDid);
  await expect
    .poll(() => ann.talk(benDid))
    .toMatchObject([{ status: 'read' }, { fromMe: false, text: 'Hello Ann' }]);

  await ben.stop();
  const [first, second] = await ann.talk(benDid);
  await ann.edit(benDid, first?.id ?? '', 'Hello, Ben!');
  await ann.react(benDid, second?.id ?? '', '👋');
  for (const text of ['one', 'two', 'three']) await ann.write(benDid, text);
  await expect.poll(async () => (await ann.talk(benDid)).at(-1)).toMatchObject({ status: 'sent' });

  await ben.start();
  const texts = ['Hello, Ben!', 'Hello Ann', 'one', 'two', 'three'];
  await expect
    .poll(() => ben.talk(annDid))
    .toMatchObject([
      { text: 'Hello, Ben!' },
      { reactions: { [annDid]: ['👋'] } },
      ...[{ text: 'one' }, { text: 'two' }, { text: 'three' }],
    ]);
  await ann.stop();
  await ann.start();
  await expect.poll(async () => (await ann.talk(benDid)).map(({ text }) => text)).toEqual(texts);
});

test('of a deleted chat nothing comes back, although the app ends at once', async ({
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'una2', 'ulf2');
  const texts = async () => (await ben.phone.talk(ann.did)).map(({ text }) => text);
  for (const text of ['one', 'two']) await ann.phone.write(ben.did, text);
  await expect.poll(texts).toEqual(['one', 'two']);
  await ben.phone.deleteChat(ann.did);
  expect(await texts()).toEqual([]);
  await ben.phone.stop();
  await ben.phone.start();
  await ben.phone.sync();
  expect(await texts()).toEqual([]);
  await ann.phone.write(ben.did, 'three');
  await expect.poll(texts).toEqual(['three']);
});

test('a device that joins by its code gets what both sides write, and every change', async ({
  startPhone,
}) => {
  const [ann, ben, tablet] = await Promise.all([
    startPhone('ann'),
    startPhone('ben'),
    startPhone('tablet'),
  ]);
  const [annDid, benDid] = await Promise.all([
    ann.create('google', 'amy@example.com'),
    ben.create('google', 'bob@example.com'),
  ]);
  await ben.letIn(await tablet.showCode());
  await expect.poll(tablet.auth).toMatchObject({ loggedIn: true, did: benDid, method: 'google' });

  await ann.write(benDid, 'Hello to both');
  for (const phone of [ben, tablet]) {
    await expect.poll(() => phone.talk(annDid)).toMatchObject([{ text: 'Hello to both' }]);
  }
  await ben.write(annDid, 'Hello from the phone');
  await expect.poll(() => ann.talk(benDid)).toHaveLength(2);
  const ownText = { fromMe: true, text: 'Hello from the phone', status: 'delivered' };
  await expect.poll(async () => (await tablet.talk(annDid)).at(-1)).toMatchObject(ownText);

  await ben.addContact(annDid);
  await ben.setRemark(annDid, 'Annie');
  await ben.mute(annDid);
  await expect.poll(tablet.contacts).toMatchObject([{ did: annDid, remark: 'Annie' }]);
  await expect.poll(() => tablet.isMuted(annDid)).toBe(true);
  await ben.block(annDid);
  await expect.poll(tablet.contacts).toMatchObject([{ did: annDid, state: 'blocked' }]);

  await ben.setPassword('', 'secret1');
  await expect.poll(tablet.hasPassword).toBe(true);
});

test('two identities on one phone keep their talks apart', async ({ startPhone }) => {
  const [phone, cat] = await Promise.all([startPhone('phone'), startPhone('cat')]);
  const catDid = await cat.create('google', 'cat@example.com');
  const home = await phone.create('google', 'home@example.com');
  const work = await phone.create('google', 'work@example.com');
  await cat.write(home, 'for home');
  await cat.write(work, 'for work');
  await expect.poll(() => phone.talk(catDid)).toMatchObject([{ text: 'for work' }]);

  expect(await phone.switchIdentity(home)).toBe('ok');
  await expect.poll(() => phone.talk(catDid)).toMatchObject([{ text: 'for home' }]);
  await phone.write(catDid, 'from home');
  await expect.poll(() => cat.talk(home)).toMatchObject([{ status: 'delivered' }, {}]);
  expect(await cat.talk(work)).toHaveLength(1);
});
