import { expect, test, vi } from 'vitest';
import { configureMessageDeps } from '@/core/message-deps';
import { canonicalDid } from '@/lib/did';
import { MSG_TYPE } from '@/services/wire/message-types';
import { createReceiptDiagnostics } from './receipt-diagnostics';
import { flushReceiptTrace, receiptFailure, receiptRef, receiptTrace } from './receipt-trace';

function setUp() {
  const clock = { ms: 0 };
  const lines: [string, object][] = [];
  const diagnostics = createReceiptDiagnostics({
    write: (stage, fields) => lines.push([stage, fields]),
    trace: () => {},
    now: () => clock.ms,
  });
  return { clock, lines, ...diagnostics };
}

const receipt = (seq: number, messageType: number = MSG_TYPE.READ) => ({
  sender: new Uint8Array(16).fill(1),
  receiver: new Uint8Array(16).fill(2),
  deviceId: new Uint8Array(16).fill(3),
  seq,
  hlc: { l: 0, c: 0 },
  timestamp: 0,
  messageType,
});

test('a receipt is followed from its first arrival to the screen', () => {
  const { clock, lines, ...note } = setUp();
  note.noteReceiptArrival(receipt(1), 'realtime');
  clock.ms = 70.4;
  note.noteReceiptArrival(receipt(1), 'store');
  note.noteReceiptApplied(receipt(1), [{ deviceHex: 'ab'.repeat(16), seq: 7 }]);
  note.noteReceiptState('row', undefined, undefined, 'read');
  clock.ms = 100;
  note.noteReceiptCommit('row', 'read');
  note.noteReceiptCommit('row', 'read');
  expect(lines).toMatchObject([
    ['receipt_arrived', { trace: 1, source: 'realtime', kind: 'read', peer: '010101010101' }],
    ['receipt_processed', { trace: 1, arrivalToApplyMs: 70, marks: 'abababababab:7' }],
    ['state_updated', { trace: 2, device: 'legacy', seq: -1 }],
    ['react_committed', { trace: 2, stateToCommitMs: 30 }],
  ]);
});

test.each([
  { name: 'two minutes', later: 120_001, others: 0 },
  { name: '128 others', later: 0, others: 128 },
])('after $name an arrival is forgotten', ({ later, others }) => {
  const { clock, lines, ...note } = setUp();
  note.noteReceiptArrival(receipt(0), 'store');
  for (let seq = 1; seq <= others; seq += 1) note.noteReceiptArrival(receipt(seq), 'store');
  clock.ms = later;
  note.noteReceiptApplied(receipt(0));
  const forgotten = { trace: -1, arrivalToApplyMs: -1, marks: 'missing' };
  expect(lines.at(-1)).toMatchObject(['receipt_processed', forgotten]);
});

test('messages', () => {
  const { lines, noteReceiptArrival, noteMessagePublish } = setUp();
  noteReceiptArrival(receipt(5, MSG_TYPE.MESSAGE), 'store');
  noteMessagePublish('publish_ok', canonicalDid('ab'.repeat(16)), '03', 5, MSG_TYPE.REACTION, 0);
  noteMessagePublish('publish_ok', canonicalDid('ab'.repeat(16)), '03', 5, undefined, 0);
  const ref = receiptRef(`0a10${'03'.repeat(16)}1005`);
  expect(lines).toEqual([
    ['content_arrived', { source: 'store', device: '030303030303', seq: 5, ref }],
    ['publish_ok', { peer: 'abababababab', device: '03', seq: 5, kind: 'content', publishMs: 0 }],
  ]);
});

test('a trace names its steps, and waits only briefly for the log', async () => {
  const diag = vi.fn();
  configureMessageDeps({ diag, diagFlush: () => new Promise(() => {}) });
  receiptTrace('live', { seq: 1 })('prepared', { count: 2 });
  const texts = diag.mock.calls.map(([, , text]) => text);
  expect(texts).toEqual(['[receipt] live_start', '[receipt] live_prepared']);
  const [{ ctx: start }, { ctx: prepared }] = diag.mock.calls.map(([, , , options]) => options);
  expect(prepared).toMatchObject({ seq: 1, count: 2, trace: start.trace });
  await flushReceiptTrace();
});

test('what the log may say of errors and references', () => {
  const failure = (error: object) => Object.values(receiptFailure(error));
  expect(failure({ name: 'x'.repeat(60), code: 'ERR_TIMEOUT', status: 504 })).toEqual([
    'x'.repeat(48),
    'ERR_TIMEOUT',
    504,
  ]);
  expect(failure({ code: 'Sent "hi"' })).toEqual(['unknown', 'unknown', -1]);
  expect(['ABCDEF', 'xyz', '', undefined].map(receiptRef)).toEqual([
    'abcdef',
    ...Array(3).fill('unknown'),
  ]);
});
