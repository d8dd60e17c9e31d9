import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  formatBootChain,
  formatHydrateDetail,
  formatMilestones,
  type HydrateDetail,
  type MilestoneTimes,
} from './cold-start-format';
import { createColdStartDiagnostics } from './create-cold-start';
import type { SyncTimingSummary } from './sync-timing';

beforeEach(() => {
  vi.useFakeTimers({ now: 10_000 });
});
afterEach(() => {
  vi.useRealTimers();
});

function setUp({ sync = null }: { sync?: SyncTimingSummary | null } = {}) {
  const store = new Map<string, unknown>();
  let waited = 0;
  const coldStart = createColdStartDiagnostics({
    kvGet: async (key) => store.get(key),
    kvSet: async (key, value) => void store.set(key, value),
    lastSyncTiming: () => sync,
    netMs: () => waited,
    bootT: 9_600,
    bootSteps: () => [{ name: 'livekit', t: 9_700 }],
    log: vi.fn(),
  });
  /** Advances the clock by `ms`, of which `netMs` count as waiting for the network. */
  async function pass(ms: number, netMs = 0) {
    waited += netMs;
    await vi.advanceTimersByTimeAsync(ms);
  }
  return { coldStart, pass, report: () => coldStart.readColdStart() };
}

const SYNC: SyncTimingSummary = {
  total: 2_340,
  msgs: 12,
  perMsg: 195,
  phases: { merge: 30, network: 900, secureGet: 5, phasePeers: 1_000 },
  counts: { secureGet: 3 },
  peers: 4,
  groups: 2,
  counters: { swarmHit: 7 },
  timeline: { peerStart: [1, 2], lockIn: [3], lockOut: [4], peerEnd: [5, 6] },
};

test('reports once the chats are shown and the messages are in', async () => {
  const { coldStart, pass, report } = setUp({ sync: SYNC });
  await coldStart.timedHydrate(
    'loadChats',
    () => pass(20).then(() => 3),
    (n) => `${n}conv`,
  );
  await pass(80);
  coldStart.markHydrateOffset('fontsReady');
  coldStart.markColdStart('hydrated');
  await pass(3_900, 1_000);
  coldStart.markColdStart('list');
  await pass(5_000);
  coldStart.markColdStart('list');
  expect(await report()).toBeNull();
  coldStart.markColdStart('sync');
  coldStart.markColdStart('waku');
  expect((await report())?.split('\n')).toEqual([
    '❄️ 冷启动(毫秒;每项=距上一里程碑,@=距启动;网=等网络,机=本机处理)',
    ' 读取本机存档100(网0|机100)@100 → 聊天列表出来了3900(网1000|机2900)@4000 → ' +
      '收完离线消息5000(网0|机5000)@9000 · 最后一项@9.0秒,列表@4.0秒',
    ' 其中「收离线消息」共2.3秒(12条,每条195ms),各环节按耗时:',
    '  拉取900(网) · 合入列表落库30(机)',
    ' 拉取骨架:会话池1000ms(4会话) ‖ 群0ms(2群)(并行) ‖ 锁内占用0/等锁0' +
      ' · Keystore读5ms×3次(会话0个) · swarm命中7/搭车0/真问0',
    ' 会话时间线(距同步起点ms):开始[1,2] 进锁[3] 出锁[4] 结束[5,6]',
    ' 其中「读取本机存档」内部(@=距启动时刻,其余=时长):',
    '  字体就绪@100 ‖ 入口到T0400 · 读会话20(3conv)',
    ' 启动链(距JS 入口 ms,相邻相减=该段代码加载耗时):',
    '  livekit全局@100 → T0@400 → 字体就绪@500 → 存档读完@500',
    ' 注:连服务器/收离线并行,阶段级网络归属可能互串;收离线以上面细项为准',
  ]);
});

test('reports 30 s after the chats when the sync takes longer', async () => {
  const { coldStart, pass, report } = setUp();
  await pass(4_000);
  coldStart.markColdStart('list');
  await pass(29_999);
  expect(await report()).toBeNull();
  await pass(1);
  expect(await report()).toContain('列表@4.0秒');
  expect(await report()).not.toContain('收离线消息」');
});

test('a sync without chats makes no report', async () => {
  const { coldStart, pass, report } = setUp();
  coldStart.markColdStart('sync');
  await pass(60_000);
  expect(await report()).toBeNull();
});

test('a failed step keeps its time and its failure', async () => {
  const { coldStart, pass, report } = setUp();
  const step = () => pass(70).then(() => Promise.reject(new Error('locked')));
  await expect(coldStart.timedHydrate('dbOpen', step)).rejects.toThrow('locked');
  coldStart.markHydrateSub('dbOpen', 1);
  coldStart.markHydrateSub('dbKey', -5);
  coldStart.markColdStart('list');
  coldStart.markColdStart('sync');
  expect(await report()).toContain('入口到T0400 · 开库解锁70 · 取库钥匙0');
});

test.each<[MilestoneTimes, MilestoneTimes, string]>([
  [{ hydrated: 1500 }, { hydrated: 400 }, '读取本机存档1500(网400|机1100)@1500'],
  [{ waku: 100 }, { waku: 400 }, '连上消息服务器100(网400|机0)@100'],
])('splits %o with %o', (times, net, text) => {
  expect(formatMilestones(times, net)).toBe(text);
});

test.each<[HydrateDetail, string]>([
  [{}, ''],
  [{ preT0: { ms: 7 } }, '入口到T07'],
  [{ chatsReady: { ms: 9 } }, '会话装好@9'],
])('describes %o', (detail, text) => {
  expect(formatHydrateDetail(detail)).toBe(text);
});

test('a boot step is never before the start', () => {
  expect(formatBootChain([{ name: 'own', t: 5 }], 9, [])).toBe('own@0');
});
