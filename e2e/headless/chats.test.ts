import { expect } from 'vitest';
import { test } from '../kit.ts';

test('two phones write to each other', async ({ startPhone }) => {
  const [ann, ben] = await Promise.all([startPhone('ann'), startPhone('ben')]);
  const [annDid, benDid] = await Promise.all([
    ann.create('google', 'ann@example.com'),
    ben.create('google', 'ben@example.com'),
  ]);
  await ann.write(benDid, 'Hello Ben');
  await expect
    .poll(() => ben.talk(annDid), { timeout: 20_000 })
    .toMatchObject([{ fromMe: false, text: 'Hello Ben' }]);
  await ben.write(annDid, 'Hello Ann');
  await expect
    .poll(() => ann.talk(benDid), { timeout: 20_000 })
    .toMatchObject([
      { fromMe: true, text: 'Hello Ben', status: 'delivered' },
      { fromMe: false, text: 'Hello Ann' },
    ]);
});
