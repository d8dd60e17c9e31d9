import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  clearAppLog,
  exportAppLog,
  flushLog,
  formatArgs,
  LOG_BUFFER_MAX,
  LOG_FLUSH_BYTES,
  LOG_FLUSH_MS,
  logStatus,
  logText,
  redact,
  resetAppLog,
  setLogClock,
  setLogSink,
  trace,
} from './app-log';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  resetAppLog();
  vi.useRealTimers();
});

function setUp(profile: 'test' | 'prod' = 'test') {
  const written = { key: [] as object[], detail: [] as object[] };
  const sink = {
    opened: 'folder',
    write: vi.fn((channel: 'key' | 'detail', text: string) => {
      written[channel].push(
        ...text
          .trimEnd()
          .split('\n')
          .map((line) => JSON.parse(line)),
      );
    }),
    exportBundle: vi.fn(async () => '/logs/export.json'),
    clear: vi.fn(() => {
      written.key = [];
      written.detail = [];
    }),
  };
  setLogSink(sink, profile);
  setLogClock(() => 1000);
  return { sink, written };
}

test('the first event opens the log, and both channels are written after two seconds', () => {
  const { written } = setUp();
  trace('rx.arrive', { t: 5, ev: 'other', size: 3, absent: undefined });
  trace('tx.ok');
  vi.advanceTimersByTime(LOG_FLUSH_MS - 1);
  expect(written).toEqual({ key: [], detail: [] });

  vi.advanceTimersByTime(1);
  expect(written.detail).toEqual([{ t: 1000, ev: 'rx.arrive', size: 3 }]);
  expect(written.key).toMatchObject([
    { ev: 'proc.start', profile: 'test' },
    { t: 1000, ev: 'tx.ok' },
  ]);
});

test('only what is worth keeping is kept in the profile "prod"', async () => {
  const { written } = setUp('prod');
  trace('rx.arrive');
  trace('tx.ok');
  await flushLog();
  expect(written.detail).toEqual([]);
  expect(written.key).toHaveLength(2);
});

test('the profile "prod" tells how messages went, but not whose they were', async () => {
  const { written } = setUp('prod');
  const [peer, device] = ['ab'.repeat(16), 'c0'.repeat(16)];
  trace('tx.ok', { id: 'mjxk2p0q1-3', ref: `${device}:12`, ms: 5 });
  trace('rx.commit', {
    id: `${device}:12`,
    conv: peer.slice(0, 8),
    ts: 1,
    ol: 1,
    os: 12,
    res: 'seen',
  });
  trace('net.publish', { topic: peer.slice(-12), bytes: 700, ok: true });
  trace('error', { msg: `no key for did:zq:${peer}`, stack: `at f (/entry-${device}.js:1:20)` });
  trace('wallet.payment', { txHash: `0x${device}` });
  await flushLog();
  expect(written.key.slice(1)).toEqual([
    { t: 1000, ev: 'tx.ok', id: 'mjxk2p0q1-3', ref: '…', ms: 5 },
    { t: 1000, ev: 'rx.commit', id: '…', res: 'seen' },
    { t: 1000, ev: 'net.publish', topic: '…', ok: true },
    { t: 1000, ev: 'error', msg: 'no key for did:zq:…', stack: `at f (/entry-${device}.js:1:20)` },
    { t: 1000, ev: 'wallet.payment', txHash: `0x${device}` },
  ]);
});

test('much text is written at once', () => {
  const { sink } = setUp();
  for (let size = 0; size < LOG_FLUSH_BYTES; size += 2000) logText('log', 'x'.repeat(3000));
  expect(sink.write).toHaveBeenCalled();
});

test('lines that cannot be written wait; when there are too many, the oldest go', async () => {
  const { sink, written } = setUp();
  sink.write.mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  trace('first');
  vi.advanceTimersByTime(LOG_FLUSH_MS);
  expect(logStatus().buffered.key).toBe(2);

  for (let line = 1; line < LOG_BUFFER_MAX.key; line++) trace('next');
  expect(logStatus()).toMatchObject({
    buffered: { key: LOG_BUFFER_MAX.key },
    droppedInJs: { key: 1 },
  });
  vi.advanceTimersByTime(2 * LOG_FLUSH_MS);
  expect(written.key[0]).toMatchObject({ ev: 'first' });
  expect(written.key.at(-1)).toMatchObject({ ev: 'log.io', kind: 'key', lines: 2000, dropped: 1 });
});

test('one export at a time, of everything logged so far', async () => {
  await expect(exportAppLog()).rejects.toThrow('日志未开启或写入器不可用(not-opened)');
  const { sink, written } = setUp();
  trace('tx.ok');
  let close = () => {};
  const shared = new Promise<void>((resolve) => (close = resolve));
  const share = vi.fn(() => shared);
  const exported = exportAppLog(share);
  await expect(exportAppLog(share)).rejects.toThrow('日志正在导出或分享，请完成后再试');

  close();
  expect(await exported).toBe('/logs/export.json');
  expect(share).toHaveBeenCalledExactlyOnceWith('/logs/export.json');
  expect(written.key).toHaveLength(2);
  expect(sink.exportBundle).toHaveBeenCalledWith(expect.objectContaining({ sink: 'native' }));
});

test.each([
  ['pushToken', 'abc', '***'],
  ['Authorization', 'abc', '***'],
  ['signerSk', 'abc', '***'],
  ['seed', '', ''],
  ['cookie', null, null],
  ['hasPassword', false, '***'],
  ['desk', 'oak', 'oak'],
  ['count', 3, 3],
])('the field %s with %j is logged as %j', async (name, value, shown) => {
  const { written } = setUp();
  trace('tx.ok', { [name]: value });
  await flushLog();
  expect(written.key[1]).toMatchObject({ [name]: shown });
});

test.each([
  ['with Bearer abc.def-1', 'with Bearer ***'],
  ['eyJhbGciOiJI.eyJzdWIiOiIx.c2ln', 'eyJ***'],
  ['cut off: eyJhbGciOiJI.eyJzd', 'cut off: eyJ***'],
  ['https://a.b/c?page=2&Token=abc&x=1', 'https://a.b/c?page=2&Token=***&x=1'],
  ['monkey=banana', 'monkey=banana'],
  ['{"accessToken" : "abc", "name": "Ada"}', '{"accessToken" : "***", "name": "Ada"}'],
  [String.raw`{"password":"a\"b"}`, '{"password":"***"}'],
  ['{"password":"cut off he', '{"password":"***"'],
])('%s is logged as %s', (text, safe) => {
  expect(redact(text)).toBe(safe);
});

test('a console call becomes one text', () => {
  const circle: { self?: object } = {};
  circle.self = circle;
  const args = ['a', 1, null, new TypeError('no'), new Uint8Array(16), { b: 2 }, circle];
  expect(formatArgs(args)).toBe('a 1 null TypeError: no <bytes 16> {"b":2} [object Object]');
  expect(formatArgs(['x'.repeat(3000), 'y'])).toBe(`${'x'.repeat(2000)}…`);
});

test('clearing also takes the lines that wait', async () => {
  const { written } = setUp();
  trace('tx.ok', { to: 'ann' });
  await flushLog();
  trace('tx.ok', { to: 'ben' });
  await clearAppLog();
  trace('tx.ok', { to: 'cat' });
  await flushLog();
  expect(written.key).toEqual([{ t: 1000, ev: 'tx.ok', to: 'cat' }]);
});
