import type { BootStep } from '@/boot/boot-clock';

export const MILESTONES = {
  hydrated: '读取本机存档',
  auth: '确认登录账号',
  social: '拉取联系人和群',
  waku: '连上消息服务器',
  netReady: '网络连接组结束(转圈消失)',
  netFailed: '网络连接组失败(显示连接失败)',
  sync: '收完离线消息',
  list: '聊天列表出来了',
};

/**
 * Steps of the app's start. The report shows when each was reached, counted from the loading of the
 * diagnostics.
 */
const HYDRATE_OFFSETS = {
  layoutLoaded: '模块加载完',
  renderStart: '开始渲染',
  firstRender: '首帧',
  fontsReady: '字体就绪',
  chatsReady: '会话装好',
};

/** Steps of the app's start for which the report shows how long they took. */
const HYDRATE_DURATIONS = {
  authKv: '读登录态',
  secureFirst: '安全存储首访',
  activateSession: '激活设备会话',
  accounts: '账户清单',
  hydrateAuth: '登录态水合全程',
  dbKey: '取库钥匙',
  dbOpen: '开库解锁',
  dbMigrate: '迁移',
  loadChats: '读会话',
  preT0: '入口到T0',
};

export const HYDRATE_LABELS = { ...HYDRATE_OFFSETS, ...HYDRATE_DURATIONS };

const BOOT_LABELS = new Map([
  ['cryptoPolyfill', '加密垫片'],
  ['wakuPolyfills', 'waku垫片'],
  ['livekit', 'livekit全局'],
  ['pushBackground', '推送后台注册'],
  ['layoutStart', '根布局开始'],
  ['appkitDeps', '钱包库加载完'],
  ['appkit', 'AppKit初始化'],
  ['layoutLoaded', '根布局加载完'],
  ['renderStart', '开始渲染'],
  ['firstRender', '首帧'],
  ['fontsReady', '字体就绪'],
  ['hydrated', '存档读完'],
]);

export type ColdStartMilestone = keyof typeof MILESTONES;
export type HydrateOffset = keyof typeof HYDRATE_OFFSETS;
export type HydrateSubStep = keyof typeof HYDRATE_LABELS;

/**
 * Milliseconds for each milestone. In `times`, this is when it was reached; in `net`, how long the
 * app had waited for the network by then.
 */
export type MilestoneTimes = Partial<Record<ColdStartMilestone, number>>;
export type HydrateDetail = Partial<Record<HydrateSubStep, { ms: number; note?: string }>>;

/** Splits the time between milestones into waiting for the network and working on the phone. */
export function formatMilestones(times: MilestoneTimes, net: MilestoneTimes): string {
  let previous = 0;
  let previousNet = 0;
  const pieces = entriesOf(times)
    .sort(([, a], [, b]) => a - b)
    .map(([name, time]) => {
      const stretch = time - previous;
      const netValue = net[name] ?? previousNet;
      const waited = Math.max(0, netValue - previousNet);
      const worked = Math.max(0, stretch - waited);
      previous = time;
      previousNet = netValue;
      return `${MILESTONES[name]}${stretch}(网${waited}|机${worked})@${time}`;
    });
  return pieces.join(' → ');
}

export function formatHydrateDetail(detail: HydrateDetail): string {
  const offsets = entriesOf(HYDRATE_OFFSETS).flatMap(([name, label]) => {
    const step = detail[name];
    return step ? [`${label}@${step.ms}`] : [];
  });
  const durations = entriesOf(HYDRATE_DURATIONS)
    .flatMap(([name, label]) => {
      const step = detail[name];
      return step ? [{ ...step, label }] : [];
    })
    .sort((a, b) => b.ms - a.ms)
    .map(({ label, ms, note }) => `${label}${ms}${note ? `(${note})` : ''}`);
  return [offsets.join(' · '), durations.join(' · ')].filter(Boolean).join(' ‖ ');
}

/** Lists when each step of the app's start was reached, in milliseconds since `base`. */
export function formatBootChain(
  steps: readonly BootStep[],
  base: number,
  extra: readonly BootStep[],
): string {
  return [...steps, ...extra]
    .map(({ name, t }) => ({ name, offset: Math.max(0, Math.round(t - base)) }))
    .sort((a, b) => a.offset - b.offset)
    .map(({ name, offset }) => `${BOOT_LABELS.get(name) ?? name}@${offset}`)
    .join(' → ');
}

/** Like `Object.entries`, but keeps the type of the keys. */
function entriesOf<K extends string, V>(record: Partial<Record<K, V>>): [K, V][] {
  return Object.entries(record) as [K, V][];
}
