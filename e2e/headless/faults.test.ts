import { expect } from 'vitest';
import { test } from '../kit.ts';

test('HARDEN send', async ({ startPhone }) => {
  const [ann, ben] = await Promise.all([startPhone('ann'), startPhone('ben')]);
  const [annDid, benDid] = await Promise.all([
    ann.create('google', 'ann@example.com'),
    ben.create('google', 'ben@example.com'),
  ]);
  await ann.write(benDid, 'first');
  await expect.poll(() => ben.talk(annDid)).toHaveLength(1);
  await ben.write(annDid, 'second');
  await expect.poll(() => ben.talk(annDid)).toMatchObject([{}, { status: 'delivered' }]);
  const lines = (m: any[]) => m.map(({ text, id }) => `${text} ${id}`);
  for (let n = 1; n < 40; n++) {
    const t = Date.now();
    await ben.stopAtWrite(n);
    const died = await Promise.race([
      ben.ended.then(() => true),
      ben
        .write(annDid, `text ${n}`)
        .then(() => new Promise((r) => setTimeout(r, 1500)))
        .then(() => false),
    ]);
    await ben.stop();
    await ben.start();
    await new Promise((r) => setTimeout(r, 300));
    const until = Date.now() + 4000;
    let A: string[] = [],
      B: string[] = [];
    do {
      [A, B] = [lines(await ann.talk(benDid)), lines(await ben.talk(annDid))];
      await new Promise((r) => setTimeout(r, 50));
    } while (
      Date.now() < until &&
      (A.join() !== B.join() || (await ben.talk(annDid)).at(-1)?.status !== 'delivered')
    );
    console.log(
      n,
      died,
      Date.now() - t,
      'only ann:',
      A.filter((x) => !B.includes(x))
        .map((x) => x.slice(0, 8) + x.slice(-3))
        .join(),
      'only ben:',
      B.filter((x) => !A.includes(x))
        .map((x) => x.slice(0, 8) + x.slice(-3))
        .join(),
      (await ben.talk(annDid)).at(-1)?.status,
    );
    if (!died) break;
  }
  console.log(
    (await ann.talk(benDid)).map((x) => x.status),
    (await ben.talk(annDid)).map((x) => x.status),
  );
});
