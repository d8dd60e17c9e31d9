import { expect } from 'vitest';
import { test } from '../kit.ts';

test('runtime tmp', async ({ startPhone }) => {
  const [ann, ben] = await Promise.all([startPhone('ann'), startPhone('ben')]);
  const [annDid, benDid] = await Promise.all([
    ann.create('google', 'ann@example.com'),
    ben.create('google', 'ben@example.com'),
  ]);
  const t0 = Date.now();
  await ann.write(benDid, 'Hello Ben');
  await expect.poll(() => ben.talk(annDid), { timeout: 20_000, interval: 5 }).toMatchObject([
    { fromMe: false, text: 'Hello Ben' },
  ]);
  const t1 = Date.now();
  await ben.write(annDid, 'Hello Ann');
  await expect.poll(() => ann.talk(benDid), { timeout: 20_000, interval: 5 }).toMatchObject([
    { fromMe: true, text: 'Hello Ben', status: 'delivered' },
    { fromMe: false, text: 'Hello Ann' },
  ]);
  const t2 = Date.now();
  await ben.stop();
  for (const n of [1, 2, 3, 4, 5]) await ann.write(benDid, `offline ${n}`);
  await new Promise((r) => setTimeout(r, 1000));
  await ben.start();
  const t3 = Date.now();
  await expect.poll(async () => (await ben.talk(annDid)).length, { timeout: 20_000, interval: 5 }).toBe(7);
  const t4 = Date.now();
  const second = await startPhone('ben2');
  await second.recover('google', 'ben@example.com');
  await ann.write(benDid, 'to both');
  await expect.poll(async () => (await second.talk(annDid)).at(-1), { timeout: 20_000, interval: 5 }).toMatchObject({text: 'to both'});
  const t5 = Date.now();
  await second.write(annDid, 'from second');
  await expect.poll(async () => (await ann.talk(benDid)).at(-1), { timeout: 20_000, interval: 5 }).toMatchObject({text: 'from second', fromMe: false});
  await ben.sync();
  await expect.poll(async () => (await ben.talk(annDid)).at(-1), { timeout: 20_000, interval: 5 }).toMatchObject({text: 'from second', fromMe: true});
  console.log('first', t1 - t0, 'second', t2 - t1, 'catch-up', t4 - t3, '2nd device', t5 - t4, 'self sync', Date.now() - t5);
  console.log(JSON.stringify(await ben.talk(annDid), null, 1).slice(0, 3000));
  expect(1).toBe(2);
});
