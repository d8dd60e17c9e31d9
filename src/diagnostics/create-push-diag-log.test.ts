import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  callTag,
  createPushDiagnosticsLog,
  type DiagEntry,
  formatEntry,
} from './create-push-diag-log';

const PUSHES = 'push.diag.log.v1';
const CALLS = 'call.diag.log.v1';
const MINUTE = 60_000;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 1) });
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function setUp(stored: Record<string, unknown> = {}) {
  const store = new Map<string, unknown>(Object.entries(stored));
  const log = createPushDiagnosticsLog({
    storage: async () => ({
      async kvGet(key) {
        return store.get(key);
      },
      async kvSet(key, value) {
        store.set(key, value);
      },
    }),
  });
  const texts = (key: string) => ((store.get(key) ?? []) as DiagEntry[]).map(({ msg }) => msg);
  const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
  return { log, store, texts, wait };
}

test.each([
  { stage: 'token', level: 'warn', key: PUSHES, ms: 0 },
  { stage: 'token', level: 'info', key: PUSHES, ms: 1000 },
  { stage: 'voip', level: 'info', key: PUSHES, ms: 1000 },
  { stage: 'call', level: 'error', key: CALLS, ms: 250 },
] as const)('stores $stage at level $level after $ms ms', async ({ stage, level, key, ms }) => {
  const { log, texts, wait } = setUp();
  log.pushLog(stage, level, 'text');
  if (ms > 0) {
    await wait(ms - 1);
    expect(texts(key)).toEqual([]);
  }
  await wait(1);
  expect(texts(key)).toEqual(['text']);
});

test('shows an entry on the console, with its context', () => {
  setUp().log.pushLog('token', 'info', 'text', { cat: 'config', ctx: { seq: 1 } });
  expect(console.log).toHaveBeenCalledWith('[push/token] text (config) {"seq":1}');
});

test('goes on with what an earlier process stored, and keeps the newest', async () => {
  const old = Array.from({ length: 299 }, (_, n) => ({ t: n, stage: 'token', msg: `${n}` }));
  const { log, texts } = setUp({ [PUSHES]: old, [CALLS]: 'damaged' });
  log.pushLog('notify', 'info', 'first');
  log.pushLog('notify', 'info', 'second');
  log.pushLog('call', 'info', 'call');
  await log.flushDiagLog();
  expect(texts(PUSHES)).toHaveLength(300);
  expect(texts(PUSHES).slice(0, 1)).toEqual(['1']);
  expect(texts(PUSHES).slice(-2)).toEqual(['first', 'second']);
  expect(texts(CALLS)).toEqual(['call']);

  await log.clearDiagLog();
  expect(await log.readDiagLog()).toEqual([]);
  expect([texts(PUSHES), texts(CALLS)]).toEqual([[], []]);
});

test('works without storage, and after a store that failed', async () => {
  const kvSet = vi.fn().mockRejectedValueOnce(new Error('full'));
  const failing = createPushDiagnosticsLog({ storage: async () => ({ kvGet: kvSet, kvSet }) });
  const without = createPushDiagnosticsLog({ storage: async () => null });
  for (const log of [failing, without]) {
    log.pushLog('token', 'warn', 'text');
    await log.flushDiagLog();
    expect(await log.readDiagLog()).toHaveLength(1);
  }
});

test('writes what repeats only now and then while calls are quiet', async () => {
  const { log, wait } = setUp();
  const noise = () => log.pushCallNoise('net', 'info', 'changed', { up: 1 });
  const contexts = async () => (await log.readDiagLog()).map(({ ctx }) => ctx);
  noise();
  await wait(MINUTE);
  noise();
  expect(await contexts()).toEqual([{ up: 1 }, { up: 1, held: true }]);
  await wait(2 * MINUTE);
  noise();
  const held = { up: 1, suppressed: 1, held: true };
  expect(await contexts()).toEqual([{ up: 1 }, held]);
  expect(await contexts()).toEqual([{ up: 1 }, held]);
  await wait(7 * MINUTE);
  noise();
  expect(await contexts()).toEqual([{ up: 1 }, { up: 1, suppressed: 2 }]);
});

test('a call shows what was held before it, and lets everything through', async () => {
  const { log, wait } = setUp();
  const noise = () => log.pushCallNoise('net', 'info', 'changed');
  noise();
  noise();
  noise();
  await wait(MINUTE);
  log.pushLog('call', 'info', 'rings');
  noise();
  await wait(MINUTE);
  noise();
  const entries = await log.readDiagLog();
  expect(entries.map(({ msg, ctx }) => [msg, ctx])).toEqual([
    ['changed', undefined],
    ['changed', { suppressed: 1, agoMs: MINUTE }],
    ['rings', undefined],
    ['changed', undefined],
    ['changed', undefined],
  ]);
});

test.each<[Partial<DiagEntry>, string]>([
  [{ level: 'info', ctx: {} }, '01:02:03.045   call    rings'],
  [{ level: 'warn', cat: 'bug' }, '01:02:03.045 ! call    [bug] rings'],
  [{ stage: 'cold-start', ctx: { n: 1 } }, '01:02:03.045 X cold-start rings {"n":1}'],
])('prints %o', (entry, line) => {
  const t = Date.UTC(2026, 0, 1, 1, 2, 3, 45);
  expect(formatEntry({ t, stage: 'call', level: 'error', msg: 'rings', ...entry })).toBe(line);
});

test('shortens ids', () => {
  const did = 'did:zq:0123456789abcdef0123456789abcdef';
  expect([callTag(undefined), callTag(''), callTag(did), callTag(did, 12)]).toEqual([
    '-',
    '-',
    '01234567',
    '0123456789ab',
  ]);
});
