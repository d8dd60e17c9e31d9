import { AsyncLocalStorage } from 'node:async_hooks';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Phone, startPhone } from '../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../localnet/network';

let network: LocalNetwork;
beforeAll(async () => {
  network = await startLocalNetwork();
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterAll(() => network.stop());

interface Seat { left: number; pause(): void; paused: Promise<void>; go(): void; going: Promise<void>; n: number }
const seats = new AsyncLocalStorage<Seat>();
function seat(left: number): Seat {
  const p = Promise.withResolvers<void>();
  const g = Promise.withResolvers<void>();
  return { left, pause: p.resolve, paused: p.promise, go: g.resolve, going: g.promise, n: 0 };
}
async function border<T>(work: () => Promise<T>): Promise<T> {
  const s = seats.getStore();
  if (s) {
    s.n += 1;
    if (s.left-- <= 0) { s.pause(); await s.going; }
  }
  return work();
}

test('schedules', async () => {
  const three = await startPhone(network.config);
  const four = await startPhone({ ...network.config, THRESHOLD_NODES: network.config.THRESHOLD_NODES.slice(1) });
  const one = await startPhone(network.config, undefined, border);
  const two = await startPhone(network.config, undefined, border);
  const bad: string[] = [];
  let k = 0;
  const finish = (phone: Phone, c: Awaited<ReturnType<Phone['signIn']>>, s: Seat) =>
    seats.run(s, () => phone.identity.registerWithZkProof(...c).then(({ did }) => did, (e: Error) => e.message));
  const counts: Record<string, number> = {};
  for (let i = 0; i < 60; i++) {
    let ended = false;
    for (let j = 0; j <= 60; j++) {
      const address = `two-${k++}@example.org`;
      const [c1, c2] = [await one.signIn(address), await two.signIn(address)];
      const [s1, s2] = [seat(i), seat(j)];
      const a = finish(one, c1, s1);
      await Promise.race([s1.paused, a]);
      const b = finish(two, c2, s2);
      const bEnded = await Promise.race([s2.paused, b.then(() => true)]);
      s1.go();
      const ra = await a;
      s2.go();
      const rb = await b;
      const c = await three.signIn(address);
      const found = await three.identity.recoverOidcSession(...c).then((f) => (f && f !== 'revoked' ? f.did : String(f)), (e: Error) => e.message);
      const f2 = await four.identity.recoverOidcSession(...(await four.signIn(address))).then((f) => (f && f !== 'revoked' ? f.did : String(f)), (e: Error) => e.message);
      if (f2 !== found) bad.push(`${i}/${j} NODES ${found} ${f2}`);
      const winners = [ra, rb].filter((r) => r.startsWith('did:'));
      const kind = winners.length > 1 ? 'BOTH' : winners.length === 0 ? (found === 'null' || found === 'revoked' ? 'none' : `NONE but ${found}`) : winners[0] === found ? 'one' : `LOST ${found}`;
      counts[kind.slice(0,40)] = (counts[kind.slice(0,40)] ?? 0) + 1;
      if (/[A-Z]{4}/.test(kind)) bad.push(`${i}/${j} ${kind} ${found}`);
      if (i === 0 && j === 0) console.error('effects', s1.n, s2.n);
      if (bEnded) break;
      ended = true;
    }
    const probe = seat(i);
    void probe;
    if (i > 30 || (!ended && i > 30)) break;
  }
  console.error(counts, bad.slice(0, 400).join('\n'));
}, 600_000);
