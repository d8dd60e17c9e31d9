import type { BootStep } from '@/boot/boot-clock';
import {
  formatBootChain,
  formatHydrateDetail,
  formatMilestones,
  type HydrateDetail,
  type MilestoneTimes,
} from './cold-start-format';
import type { SyncTimingSummary } from './sync-timing';

const NET = '网';
const PHONE = '机';

/**
 * The phases of fetching missed messages. `kind` says whether the phone waits for the network or
 * works itself.
 */
const PHASES: readonly [name: string, label: string, kind: string][] = [
  ['strangersSign', '首次签名(含建表)', PHONE],
  ['strangersResolve', '陌生人·swarm定位', NET],
  ['strangersPost', '陌生人·拿列表', NET],
  ['prepareIk', '取对端公钥', NET],
  ['prepareSession', '读棘轮会话(Keystore)', PHONE],
  ['groupResolve', '群·swarm定位', NET],
  ['groupNetwork', '群·拉取', NET],
  ['groupParse', '群·解析合入', PHONE],
  ['gateDecryptOk', '真解密·成功', PHONE],
  ['gateDecryptFail', '真解密·失败(试完全部wrap)', PHONE],
  ['appClone', '拷贝会话', PHONE],
  ['gateIO', '闸门读写进度', PHONE],
  ['merge', '合入列表落库', PHONE],
  ['flush', '落盘', PHONE],
  ['lockWait', '排队等锁', PHONE],
  ['retryPending', '重解欠账', PHONE],
  ['storeResolve', 'swarm定位', NET],
  ['network', '拉取', NET],
  ['delivered', '回执', NET],
];

export interface ColdStartRecord {
  /**
   * The device time at which recording began, in milliseconds. Milestones are counted from here.
   */
  t0: number;
  times: MilestoneTimes;
  net: MilestoneTimes;
  hydrate: HydrateDetail;
  sync: SyncTimingSummary | null;
  bootT: number;
  bootSteps: readonly BootStep[];
}

export function composeColdStartReport(record: ColdStartRecord): string {
  const { times, net, hydrate, sync } = record;
  const last = Math.max(...Object.values(times));
  const list = times.list === undefined ? '' : `,列表@${seconds(times.list)}秒`;
  const detail = formatHydrateDetail(hydrate);
  return [
    '❄️ 冷启动(毫秒;每项=距上一里程碑,@=距启动;网=等网络,机=本机处理)',
    ` ${formatMilestones(times, net)} · 最后一项@${seconds(last)}秒${list}`,
    ...(sync ? syncLines(sync) : []),
    ...(detail ? [' 其中「读取本机存档」内部(@=距启动时刻,其余=时长):', `  ${detail}`] : []),
    ' 启动链(距JS 入口 ms,相邻相减=该段代码加载耗时):',
    `  ${bootChain(record)}`,
    ' 注:连服务器/收离线并行,阶段级网络归属可能互串;收离线以上面细项为准',
  ].join('\n');
}

function syncLines(sync: SyncTimingSummary): string[] {
  const { total, msgs, perMsg, phases, counts, peers, groups, counters, timeline } = sync;
  const ms = (phase: string) => phases[phase] ?? 0;
  const counter = (name: string) => counters[name] ?? 0;
  const steps = PHASES.filter(([name]) => phases[name] !== undefined)
    .sort(([a], [b]) => ms(b) - ms(a))
    .map(([name, label, kind]) => `${label}${ms(name)}(${kind})`);
  const lines = [
    ` 其中「收离线消息」共${seconds(total)}秒(${msgs}条,每条${perMsg}ms),各环节按耗时:`,
    `  ${steps.join(' · ')}`,
    ` 拉取骨架:会话池${ms('phasePeers')}ms(${peers}会话)` +
      ` ‖ 群${ms('phaseGroups')}ms(${groups}群)(并行)` +
      ` ‖ 锁内占用${ms('lockHeld')}/等锁${ms('lockWait')}` +
      ` · Keystore读${ms('secureGet')}ms×${counts.secureGet ?? 0}次(会话${counter('sessionsLoaded')}个)` +
      ` · swarm命中${counter('swarmHit')}/搭车${counter('swarmShared')}/真问${counter('swarmMiss')}`,
  ];
  if (timeline.peerStart.length > 0) {
    lines.push(
      ` 会话时间线(距同步起点ms):开始[${timeline.peerStart}] 进锁[${timeline.lockIn}]` +
        ` 出锁[${timeline.lockOut}] 结束[${timeline.peerEnd}]`,
    );
  }
  return lines;
}

function bootChain({ t0, times, hydrate, bootT, bootSteps }: ColdStartRecord): string {
  const offsets = {
    T0: 0,
    layoutLoaded: hydrate.layoutLoaded?.ms,
    renderStart: hydrate.renderStart?.ms,
    firstRender: hydrate.firstRender?.ms,
    fontsReady: hydrate.fontsReady?.ms,
    hydrated: times.hydrated,
  };
  const extra = Object.entries(offsets).flatMap(([name, ms]) =>
    ms === undefined ? [] : [{ name, t: t0 + ms }],
  );
  return formatBootChain(bootSteps, bootT, extra);
}

const seconds = (ms: number): string => (ms / 1000).toFixed(1);
