import { compare, report } from './measure.ts';
import { startPhones } from './phones.ts';

const MIB = 1024 * 1024;

const { join, stop } = await startPhones();
const [ann, ben] = [await join('ann'), await join('ben')];
let sent = 0;

/** From `send` to the file on the other phone. */
async function deliver(uri: string): Promise<void> {
  sent += 1;
  const name = `${sent}.bin`;
  const received = ben.phone.receiveLargeFile(ann.did, name);
  await ann.phone.sendLargeFile(ben.did, uri, name);
  await received;
}

const peaks = () => Promise.all([ann.phone.peakMemory(), ben.phone.peakMemory()]);

await deliver(await ann.phone.makeLargeFile(8 * MIB));
const [before, beforeBen] = await peaks();
const large = await ann.phone.makeLargeFile(100 * MIB);
await deliver(large);
const [after, afterBen] = await peaks();
console.log({
  before: before / MIB,
  after: after / MIB,
  beforeBen: beforeBen / MIB,
  afterBen: afterBen / MIB,
});

await compare('sending 100 MiB, against sealing, a bare PUT and GET, and opening', {
  atMost: 1.3,
  rounds: 5,
  work: () => deliver(large),
  yardstick: () => ann.phone.transferBarely(100 * MIB),
});
await stop();
