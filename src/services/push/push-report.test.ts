import { expect, test } from 'vitest';
import { formatDiagnostics, type PushReport } from './push-report';

const AT = Date.UTC(2026, 11, 27, 3, 4, 5);

test('a report says what stands in the way of notifications', () => {
  const nothing: PushReport = {
    ...{ at: AT, permission: 'denied', channelId: null, token: null, accounts: [] },
    ...{ privateGroups: [], ledgerSize: 0, coldStart: null, log: [] },
  };
  expect(formatDiagnostics(nothing)).toBe(`推送诊断  2026-12-27 03:04:05

【基础】
  通知权限   denied  ← 通知弹不出来
  推送通道   (无)  可用=false
  设备 token (未取到) ← 整条链路不通
  通知台账   0 条

【账户 0】
  (还没有任何账户登记过 token)

【隐私群绑定 0】
  (没有隐私群，或还没绑定过)

【日志 0 条（新的在下）】`);
});

test('a report holds what was registered, and the log without its traces', () => {
  const entry = (msg: string, t: number) => ({ t, msg, stage: 'notify', level: 'info' as const });
  const text = formatDiagnostics({
    at: AT,
    permission: 'granted',
    channelId: 'fcm',
    token: 'abcdef1uvwxyz',
    accounts: [
      {
        didShort: '00112233',
        state: { keyId: 7, ver: 2, at: AT },
        previewLevel: 'hidden',
        isPending: true,
      },
      { didShort: '44556677', state: { ver: 3 }, previewLevel: 'hidden', isPending: false },
    ],
    privateGroups: [{ groupShort: 'aabbccdd', tagShort: '01020304', bind: null }],
    ledgerSize: 3,
    coldStart: 'one\ntwo',
    log: [entry('[receipt] push_start', AT), entry('hello', AT), entry('[receipt] push_done', AT)],
  });
  const lines = text.split('\n');
  expect(lines.slice(2, 9)).toEqual([
    '【回执 2 条（UTC，新的在上；handoff 非横幅实际展示时间）】',
    expect.stringMatching(/^ {2}2026-12-27 03:04:05\.000 .*push_done$/),
    expect.stringContaining('push_start'),
    '',
    '【冷启动】',
    '  one',
    '  two',
  ]);
  for (const part of [
    '  推送通道   fcm  可用=true\n  设备 token abcdef…uvwxyz',
    '  00112233…  登记=是  keyId=7  ver=2\n      上次成功 2026-12-27 03:04:05   公钥到期 —',
    '      预览档=hidden   ⚠️ 在待重试队列（上次登记失败）',
    '  44556677…  登记=否  keyId=—  ver=3',
    '  群 aabbccdd…  dev_tag=01020304…  绑定=否  ver=—\n      有效期至 —',
  ]) {
    expect(text).toContain(part);
  }
  expect(lines.at(-2)).toBe('【日志 1 条（新的在下）】');
  expect(lines.at(-1)).toContain('hello');
});
