import { AsyncLocalStorage } from 'node:async_hooks';
import { afterAll, beforeAll, test, vi } from 'vitest';
import { type Phone, startPhone } from '../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../localnet/network';

let network: LocalNetwork;
beforeAll(async () => {
  network = await startLocalNetwork();
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterAll(() => network.stop());

interface Seat {
  name: string;
  grants: (() => void)[];
  ended: boolean;
  n: number;
  wake(): void;
}
const seats = new AsyncLocalStorage<Seat>();
async function border<T>(work: () => Promise<T>): Promise<T> {
  const s = seats.getStore();
  if (s) {
    s.n += 1;
    await new Promise<void>((r) => {
      s.grant = r;
      s.wake();
    });
    const out = await work().catch((e) => {
      s.wake();
      throw e;
    });
    s.wake();
    return out;
  }
  return work();
}

test('schedules', async () => {
  const three = await startPhone(network.config);
  const four = await startPhone({
    ...network.config,
    THRESHOLD_NODES: network.config.THRESHOLD_NODES.slice(1),
  });
  const one = await startPhone(network.config, undefined, border);
  const two = await startPhone(network.config, undefined, border);
  let k = 0;
  for (const most of [1, 2, 3, 4, 5, 6, 8]) {
    const counts: Record<string, number> = {};
    for (let trial = 0; trial < Number(process.env.TRIALS ?? 60); trial++) {
      const address = `two-${k++}@example.org`;
      const creds = [await one.signIn(address), await two.signIn(address)] as const;
      let wake = () => {};
      const s = ['A', 'B'].map((name): Seat => ({ name, grants: [], ended: false, n: 0, wake: () => wake() }));
      const run = (phone: Phone, i: 0 | 1) =>
        seats
          .run(s[i]!, () =>
            phone.identity.registerWithZkProof(...creds[i]).then(
              ({ did }) => did,
              (e: Error) => e.message,
            ),
          )
          .finally(() => {
            s[i]!.ended = true;
            wake();
          });
      const offset = Math.floor(Math.random() * 30);
      const a = run(one, 0);
      const results: Promise<string>[] = [a];
      let last = -1,
        streak = 0,
        log = '';
      for (let step = 0; ; step++) {
        if ((step === offset && results.length === 1) || (s[0]!.ended && results.length === 1)) results.push(run(two, 1));
        const alive = results.map((_, i) => i).filter((i) => !s[i]!.ended);
        if (!alive.length && results.length === 2) break;
        // wait till all alive pending
        for (;;) {
          const w = new Promise<void>((r) => {
            wake = r;
          });
          if (alive.every((i) => s[i]!.ended || s[i]!.grants.length)) break;
          await Promise.race([w, new Promise((r) => setTimeout(r, 2))]);
        }
        const ready = alive.filter((i) => s[i]!.grants.length);
        if (!ready.length) continue;
        let pick = ready[Math.floor(Math.random() * ready.length)]!;
        if (pick === last && streak >= most && ready.length > 1) pick = 1 - pick;
        streak = pick === last ? streak + 1 : 1;
        last = pick;
        log += pick;
        s[pick]!.grants.shift()!();
      }
      const [ra, rb] = (await Promise.all(results)) as [string, string];
      const look = async (p: Phone) =>
        p.identity.recoverOidcSession(...(await p.signIn(address))).then(
          (f) => (f && f !== 'revoked' ? f.did : String(f)),
          (e: Error) => e.message,
        );
      const found = await look(three);
      const f2 = await look(four);
      const winners = [ra, rb].filter((r) => r.startsWith('did:'));
      const kind =
        winners.length > 1
          ? 'BOTH'
          : winners.length === 0
            ? found === 'null' || found === 'revoked'
              ? 'none'
              : found.startsWith('did:')
                ? 'none but there'
                : `NONE but ${found}`
            : winners[0] === found && f2 === found
              ? 'one'
              : `LOST ${found} ${f2}`;
      const key = kind.slice(0, 60).replace(/did:\S+/g, 'did');
      counts[key] = (counts[key] ?? 0) + 1;
      if (/[A-Z]{4}/.test(kind)) console.error(most, kind, log);
    }
    console.error(most, counts);
  }
}, 900_000);
