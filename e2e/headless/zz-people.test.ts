import { test } from '../kit.ts';
import { join } from './person.ts';

test('scratch', { timeout: 200_000 }, async ({ startPhone }) => {
  const [ann, ...others] = await join(startPhone, 'sann', 'sben', 'scem', 'sdan', 'seve');
  const out: string[] = [];
  await Promise.all(others.map(async ({ phone, did }, index) => {
    await ann.phone.write(did, 'hello');
    await new Promise((r) => setTimeout(r, 1500));
    for (let write = index + 1; write <= 20; write += others.length) {
      await phone.stopAtWrite(write);
      await ann.phone.write(did, `to ${write}`);
      await Promise.race([phone.ended.then(() => 'ended'), new Promise((r) => setTimeout(r, 1500))]);
      await phone.stop();
      const before = (await ann.phone.talk(did)).at(-1)?.status;
      await phone.start();
      await new Promise((r) => setTimeout(r, 4000));
      const last = (await ann.phone.talk(did)).at(-1);
      const there = (await phone.talk(ann.did)).at(-1)?.text;
      out.push(`${write}: before ${before} after ${last?.status} there: ${there}`);
    }
  }));
  const { writeFileSync } = await import('node:fs');
  writeFileSync('/tmp/people/out.txt', out.join('\n'));
});
