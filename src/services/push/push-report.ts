import { type DiagEntry, formatEntry } from '@/diagnostics/create-push-diag-log';
import type { PushBindState } from './registration/create-privacy-push-bind';
import type { PushTokenState } from './registration/create-token-registry';

/** The prefix of log entries that show, step by step, how messages and receipts are processed. */
const TRACE = '[receipt]';
const EDGE = 6;

/** The state of pushes on this device. */
export interface PushReport {
  /** When the report was made. All times are the server's, except those in the log. */
  at: number;
  permission: string;
  /** The service that delivers pushes to this device. Null if there is none. */
  channelId: string | null;
  token: string | null;
  accounts: {
    didShort: string;
    state: Partial<PushTokenState> | null;
    previewLevel: string;
    /** Whether registering the push token at the store failed and will be repeated. */
    isPending: boolean;
  }[];
  privateGroups: { groupShort: string; tagShort: string; bind: Partial<PushBindState> | null }[];
  ledgerSize: number;
  coldStart: string | null;
  /** The log of pushes, messages and calls, oldest entry first. */
  log: DiagEntry[];
}

/**
 * The report as text, for finding out why a notification is missing. Like the log, it isn't
 * translated.
 */
export function formatDiagnostics(report: PushReport): string {
  const { permission, channelId, token, accounts, privateGroups, coldStart } = report;
  const isTrace = ({ msg }: DiagEntry) => msg.startsWith(TRACE);
  const traces = report.log.filter(isTrace).reverse();
  const others = report.log.filter((entry) => !isTrace(entry));
  const hint = `回执 ${traces.length} 条（UTC，新的在上；handoff 非横幅实际展示时间）`;

  const sections: string[][] = [
    [`推送诊断  ${timeText(report.at)}`],
    traces.length > 0 ? [`【${hint}】`, ...traces.map(withDate)] : [],
    coldStart ? ['【冷启动】', ...coldStart.split('\n').map(indented)] : [],
    [
      '【基础】',
      `  通知权限   ${permission}${permission === 'denied' ? '  ← 通知弹不出来' : ''}`,
      `  推送通道   ${channelId ?? '(无)'}  可用=${channelId !== null}`,
      `  设备 token ${token ? masked(token) : '(未取到) ← 整条链路不通'}`,
      `  通知台账   ${report.ledgerSize} 条`,
    ],
    [
      `【账户 ${accounts.length}】`,
      ...(accounts.length > 0
        ? accounts.flatMap(accountLines)
        : ['  (还没有任何账户登记过 token)']),
    ],
    [
      `【隐私群绑定 ${privateGroups.length}】`,
      ...(privateGroups.length > 0
        ? privateGroups.flatMap(groupLines)
        : ['  (没有隐私群，或还没绑定过)']),
    ],
    [`【日志 ${others.length} 条（新的在下）】`, ...others.map(formatEntry).map(indented)],
  ];
  return sections
    .filter((lines) => lines.length > 0)
    .map((lines) => lines.join('\n'))
    .join('\n\n');
}

function accountLines({
  didShort,
  state,
  previewLevel,
  isPending,
}: PushReport['accounts'][number]) {
  const { keyId = '—', ver = '—', at, notAfter } = state ?? {};
  return [
    `  ${didShort}…  登记=${yesNo(at)}  keyId=${keyId}  ver=${ver}`,
    `      上次成功 ${timeText(at)}   公钥到期 ${timeText(notAfter)}`,
    `      预览档=${previewLevel}${isPending ? '   ⚠️ 在待重试队列（上次登记失败）' : ''}`,
  ];
}

const groupLines = ({ groupShort, tagShort, bind }: PushReport['privateGroups'][number]) => [
  `  群 ${groupShort}…  dev_tag=${tagShort}…  绑定=${yesNo(bind)}  ver=${bind?.ver ?? '—'}`,
  `      有效期至 ${timeText(bind?.notAfter)}`,
];

const indented = (line: string): string => `  ${line}`;

const withDate = (entry: DiagEntry): string =>
  `  ${timeText(entry.t).slice(0, 10)} ${formatEntry(entry)}`;

const yesNo = (value: unknown): string => (value ? '是' : '否');

/** In UTC. */
const timeText = (at: number | undefined): string =>
  at ? new Date(at).toISOString().slice(0, 19).replace('T', ' ') : '—';

/** Shows only the ends of a token, which is enough to compare two. */
const masked = (token: string): string =>
  token.length <= 2 * EDGE ? token : `${token.slice(0, EDGE)}…${token.slice(-EDGE)}`;
