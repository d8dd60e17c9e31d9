import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, inject, test } from 'vitest';
import { startLocalNetwork } from '../../localnet/network.ts';
import { startPhone } from './start-phone.ts';

const sleep = (ms: number) => new Promise((r) => setTimeout(r, ms));

test('runtime tmp', { timeout: 200_000 }, async () => {
  const file = join(mkdtempSync(join(tmpdir(), 'RUNTIME-')), 'net.db');
  let network = await startLocalNetwork({ file });
  const program = inject('phoneProgram');
  const config = network.config;
  const [ann, ben] = await Promise.all([startPhone({ program, config }), startPhone({ program, config })]);
  const phones = { ann, ben };
  try {
    const [annDid, benDid] = await Promise.all([
      ann.create('google', 'ann@example.com'),
      ben.create('google', 'ben@example.com'),
    ]);
    const expected: string[] = [];
    const say = async (text: string) => { expected.push(text); await ann.write(benDid, text); };
    const check = async (label: string) => {
      const t0 = Date.now();
      await expect.poll(async () => (await ben.talk(annDid)).map(({ text }) => text), { timeout: 25_000, interval: 20 }).toEqual(expected);
      console.log(label, Date.now() - t0, 'ms');
      await expect.poll(async () => (await ann.talk(benDid)).map(({ text, status }) => `${text} ${status}`), { timeout: 25_000, interval: 20 }).toEqual(expected.map((t) => `${t} delivered`));
      console.log(label, 'ticks', Date.now() - t0, 'ms');
    };
    await say('first');
    await check('first');
    // killed right after writing
    await say('before the kill');
    await sleep(Number(process.env.KILL_MS ?? 8));
    await ann.stop();
    await ann.start();
    console.log(JSON.stringify(await ann.talk(benDid)));
    await sleep(3000);
    console.log(JSON.stringify(await ann.talk(benDid)));
    await check('killed writer');
    for (let n = 0; n < 10; n++) await say(`burst ${n}`);
    await ben.stop();
    await ben.start();
    await check('killed reader');
    // network away
    const { http, relay } = { http: Number(new URL(config.STORE_SWARM0_URL).port), relay: Number(/tcp\/(\d+)/.exec(config.RELAYS[0]?.wakuMultiaddrs[0] ?? '')?.[1]) };
    for (let n = 0; n < 5; n++) await say(`before the break ${n}`);
    await network.stop();
    for (let n = 0; n < 5; n++) await say(`in the break ${n}`);
    await sleep(3000);
    network = await startLocalNetwork({ file, ports: { http, relay } });
    console.log('same relay', JSON.stringify(network.config.RELAYS) === JSON.stringify(config.RELAYS));
    for (let n = 0; n < 5; n++) await say(`after the break ${n}`);
    await check('network restart');
  } finally {
    for (const [name, phone] of Object.entries(phones)) {
      writeFileSync(`/tmp/RUNTIME-${name}.log`, phone.log.join(''));
      await phone.remove();
    }
    await network.stop();
  }
});
