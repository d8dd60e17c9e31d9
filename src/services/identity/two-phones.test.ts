import { AsyncLocalStorage } from 'node:async_hooks';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { didHex } from '@/lib/did';
import { type Phone, startPhone } from '../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../localnet/network';

const REQUESTS = {
  prove: '/prove',
  'post share 1': '/1/v2/backup',
  'post share 2': '/2/v2/backup',
  'post share 3': '/3/v2/backup',
  'read share 1': '/1/v2/recover',
  'read backup': '/backup/get',
  'put backup': '/backup/put',
  'delete backup': '/backup/delete',
  'read account': '/account-ik',
  register: '/did/register',
};
/** How far the clock is set forward before each turn, in which one phone goes on signing in. */
const TURN_MS = 5000;

/**
 * How far a phone runs. "after" a request means that the server has handled it, but the phone
 * hasn't received the answer.
 */
type Stop = `${'before' | 'after'} ${keyof typeof REQUESTS}` | 'end';
type Turn = `${'winner' | 'loser'}: ${Stop}`;

interface Order {
  name: string;
  /**
   * In each turn, one phone goes on signing in until the given point, or until it is done. The
   * other one waits.
   */
  turns: Turn[];
  /**
   * Runs before the two phones begin to sign in. Creates what an earlier sign-in with this email
   * address could have left on the servers.
   */
  remains?(address: string): Promise<unknown>;
  /**
   * Whether `loser` registers an identity, too, because it notices too late that `winner` has
   * replaced its backup.
   */
  loserRegisters?: true;
}

const ORDERS: Order[] = [
  {
    name: 'the identity was made since the sign-in',
    turns: ['loser: before prove', 'winner: end', 'loser: after delete backup'],
  },
  ...([1, 2, 3] as const).map(
    (node): Order => ({
      name: `a late share hits node ${node} of the finished identity`,
      turns: [`loser: before post share ${node}`, 'winner: end'],
    }),
  ),
  {
    name: 'a share is overwritten while the backup is on its way',
    turns: ['winner: before put backup', 'loser: before post share 2', 'winner: end'],
  },
  {
    name: 'two shares are, and the loser gives up before they are mended',
    turns: [
      'winner: before put backup',
      'loser: before post share 2',
      'winner: after put backup',
      'loser: after post share 2',
      'loser: before post share 2',
      'winner: end',
    ],
  },
  {
    name: 'each has some of the nodes',
    turns: [
      'loser: before post share 2',
      'winner: before put backup',
      'loser: before put backup',
      'winner: end',
    ],
  },
  {
    name: 'the loser mends a share for a backup that is replaced meanwhile',
    turns: [
      'loser: before put backup',
      'winner: before put backup',
      'loser: before post share 1',
      'winner: end',
    ],
  },
  {
    name: 'the loser has just seen its shares on all nodes',
    turns: ['loser: after post share 3', 'loser: after read share 1', 'winner: end'],
  },
  {
    name: 'the loser sleeps over the answer that there is no backup',
    turns: [
      'loser: after post share 3',
      'loser: before read share 1',
      'loser: after read backup',
      'winner: end',
    ],
  },
  {
    name: 'a backup is removed just as its identity gets registered',
    turns: ['winner: before register', 'loser: before delete backup', 'winner: end'],
  },
  {
    name: 'a backup is replaced as soon as it is there',
    turns: ['loser: after put backup', 'winner: end', 'loser: after post share 1'],
  },
  {
    name: 'a backup is replaced while its identity gets registered',
    turns: ['loser: before register', 'winner: end'],
    loserRegisters: true,
  },
  {
    name: 'the sign-in finds a revoked identity, whose place is then taken',
    turns: ['loser: after read account', 'winner: end'],
    remains: leaveRevoked,
  },
  {
    name: 'both are about to remove a backup that was never registered',
    turns: ['loser: before prove', 'loser: after read account', 'winner: end'],
    remains: (address) => inTurns(() => phones.winner.enter(address))('before register'),
  },
];

let network: LocalNetwork;
let phones: Record<'winner' | 'loser', Phone>;
/** For each threshold node, a new phone that can't reach it. */
const newPhones: Phone[] = [];
const running = new AsyncLocalStorage<(side: string, url: string) => Promise<void>>();

beforeAll(async () => {
  network = await startLocalNetwork({ now: () => Date.now() });
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const { config } = network;
  for (const away of config.THRESHOLD_NODES) {
    const THRESHOLD_NODES = config.THRESHOLD_NODES.filter((node) => node !== away);
    newPhones.push(await startPhone({ ...config, THRESHOLD_NODES }));
  }
  phones = { winner: await startPhone(config), loser: await startPhone(config) };
  const ask = fetch;
  vi.stubGlobal('fetch', async (url: string, request: RequestInit) => {
    await running.getStore()?.('before', String(url));
    // The request has no timeout, because the test may pause it for a long time until the other
    // phone is done.
    const reply = await ask(url, { ...request, signal: null });
    await running.getStore()?.('after', String(url));
    return reply;
  });
});
afterAll(() => {
  vi.useRealTimers();
  return network.stop();
});

/**
 * Prepares a task that runs in parts. Each call of the returned function continues the task until
 * it reaches the given `Stop`.
 */
function inTurns<T>(task: () => Promise<T>) {
  let stop: Stop;
  let onStop = () => {};
  let goOn = () => {};
  const standStill = () =>
    new Promise<void>((resolve) => {
      goOn = resolve;
    });
  async function pass(side: string, url: string) {
    const [name] = Object.entries(REQUESTS).find(([, path]) => url.endsWith(path)) ?? [];
    if (stop !== `${side} ${name}`) return;
    onStop();
    await standStill();
  }
  const result = standStill()
    .then(() => running.run(pass, task))
    .catch((error: unknown) => error);

  return (until: Stop) => {
    vi.setSystemTime(Date.now() + TURN_MS);
    return new Promise((resolve) => {
      stop = until;
      onStop = () => resolve(undefined);
      void result.then(resolve);
      goOn();
    });
  };
}

async function leaveRevoked(address: string): Promise<void> {
  const body = Buffer.from(didHex(await phones.winner.enter(address)), 'hex').toString('base64');
  const account = network.state.accounts.get(body);
  if (account) network.state.accounts.set([body], { ...account, revoked: true });
}

async function expectLeadsTo(did: unknown, address: string): Promise<void> {
  for (const { identity, signIn } of newPhones) {
    expect(await identity.recoverOidcSession(...(await signIn(address)))).toMatchObject({ did });
  }
}

test.for(ORDERS)('two phones make one identity: $name', async ({ name, turns, ...order }) => {
  const address = `${name.replaceAll(/\W/g, '')}@example.org`;
  await order.remains?.(address);
  const accounts = network.state.accounts.list().length;
  const run = {
    winner: inTurns(() => phones.winner.enter(address)),
    loser: inTurns(() => phones.loser.enter(address)),
  };
  for (const turn of turns) {
    const [who, stop] = turn.split(': ') as [keyof typeof run, Stop];
    await run[who](stop);
  }

  const did = await run.winner('end');
  expect(did).toMatch(/^did:/);
  await expectLeadsTo(did, address);
  expect(await run.loser('end')).toMatchObject({ code: 'ERR_OTHER_ACCOUNT' });
  await expectLeadsTo(did, address);
  expect(network.state.accounts.list()).toHaveLength(accounts + (order.loserRegisters ? 2 : 1));
});
