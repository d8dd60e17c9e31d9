import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { decodeReceipt } from '@/services/chat/codecs/payloads';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { MSG_TYPE } from '@/services/wire/message-types';
import { createReceiptDispatcher } from './receipt-dispatcher';

const BEN = canonicalDid('b'.repeat(32));
const DEVICE = 'd'.repeat(32);
const SENT = { seq: 1, hlc: { l: 1, c: 0 } };
const upTo = (seq: number) => [{ deviceHex: DEVICE, seq }];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function setUp() {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const first = aDeviceSession();
  let session = first;
  const ports = {
    session: () => session,
    sameAccount: (other: typeof session | null) => other === session,
    isConnected: vi.fn(() => true),
    snapshot: () => [],
    allowsReceipt: vi.fn(() => true),
    exclusionsFor: vi.fn(async () => new Map([[DEVICE, [[2, 3] as const]]])),
    sendPlaintext: vi.fn(async (_peer: string, _receipt: Uint8Array, _options?: object) => SENT),
  };
  const failure = Object.assign(new Error('offline'), { sentSeq: 41 });
  return {
    ...ports,
    ...createReceiptDispatcher({ ...ports, account: ports, chats: ports, receipts: ports }),
    fail: () => ports.sendPlaintext.mockRejectedValueOnce(failure),
    signInAsOther: () => {
      session = aDeviceSession(canonicalDid('e'.repeat(32)));
    },
    signInAgain: () => {
      session = first;
    },
    /**
     * What each sent receipt acknowledges, and the sequence number that it takes over from a failed
     * one.
     */
    sent: () =>
      ports.sendPlaintext.mock.calls.map(([, receipt, options]) => [
        decodeReceipt(receipt)?.marks[0]?.seq,
        (options as { reuseSeq?: number }).reuseSeq,
      ]),
  };
}

test('says up to where, but for what must be left out', async () => {
  const { sendReceipt, sendPlaintext, exclusionsFor } = setUp();
  await sendReceipt(BEN, [], 'read');
  expect(sendPlaintext).not.toHaveBeenCalled();

  await sendReceipt(BEN, upTo(7), 'read');
  const [peer, receipt, options] = sendPlaintext.mock.calls[0] ?? [];
  expect(peer).toBe(BEN);
  expect(decodeReceipt(receipt ?? new Uint8Array())).toEqual({
    marks: upTo(7),
    exclusions: new Map([[DEVICE, [[2, 3]]]]),
  });
  expect(options).toMatchObject({
    messageType: MSG_TYPE.READ,
    ack: { marks: [{ watermarkSeq: 7 }], device: expect.any(Uint8Array) },
  });

  exclusionsFor.mockRejectedValueOnce(new Error('no database'));
  await sendReceipt(BEN, upTo(8), 'read');
  await vi.runAllTimersAsync();
  expect(sendPlaintext).toHaveBeenCalledOnce();
});

test('one that fails goes out again, with its number and the highest mark', async () => {
  const { sendReceipt, fail, sent } = setUp();
  fail();
  await sendReceipt(BEN, upTo(7), 'delivered');
  fail();
  await sendReceipt(BEN, upTo(9), 'delivered');
  fail();
  await vi.advanceTimersByTimeAsync(2000);
  await vi.advanceTimersByTimeAsync(7999);
  expect(sent()).toHaveLength(3);
  await vi.advanceTimersByTimeAsync(1);
  await vi.runAllTimersAsync();
  expect(sent()).toEqual([
    [7, undefined],
    [9, undefined],
    [9, 41],
    [9, 41],
  ]);
});

test('what was read without a connection is told once it is back', async () => {
  const { sendReceipt, retryOwedReceipts, fail, sent } = setUp();
  for (let tries = 0; tries < 4; tries += 1) fail();
  await sendReceipt(BEN, upTo(7), 'read');
  await vi.runAllTimersAsync();
  expect(sent()).toHaveLength(4);
  retryOwedReceipts();
  await vi.runAllTimersAsync();
  expect(sent().slice(4)).toEqual([[7, 41]]);
  retryOwedReceipts();
  expect(sent()).toHaveLength(5);
});

test('what comes while one is on its way goes out together', async () => {
  const { sendReceipt, sendPlaintext, sent } = setUp();
  let arrive = () => {};
  const held = new Promise<typeof SENT>((resolve) => {
    arrive = () => resolve(SENT);
  });
  sendPlaintext.mockReturnValueOnce(held);
  void sendReceipt(BEN, upTo(1), 'delivered');
  await vi.advanceTimersByTimeAsync(1);
  const burst = [2, 3, 4].map((seq) => sendReceipt(BEN, upTo(seq), 'delivered'));
  arrive();
  await Promise.all(burst);
  expect(sent().map(([seq]) => seq)).toEqual([1, 4]);
});

test.each([
  { later: 5, kind: 'delivered', again: true },
  { later: 9, kind: 'delivered', again: false },
  { later: 9, kind: 'read', again: true },
] as const)(
  'owes one up to 7 after a $kind one up to $later: $again',
  async ({ later, kind, again }) => {
    const { sendReceipt, fail, sent } = setUp();
    fail();
    await sendReceipt(BEN, upTo(7), 'delivered');
    await sendReceipt(BEN, upTo(later), kind);
    await vi.runAllTimersAsync();
    expect(sent()).toHaveLength(again ? 3 : 2);
  },
);

test('what fails while an owed one is on its way is owed as well', async () => {
  const { sendReceipt, sendPlaintext, fail, sent } = setUp();
  fail();
  await sendReceipt(BEN, upTo(7), 'delivered');
  let arrive = () => {};
  const held = new Promise<typeof SENT>((resolve) => {
    arrive = () => resolve(SENT);
  });
  sendPlaintext.mockReturnValueOnce(held);
  await vi.advanceTimersByTimeAsync(2000);
  fail();
  await sendReceipt(BEN, upTo(9), 'delivered');
  arrive();
  await vi.runAllTimersAsync();
  expect(sent().map(([seq]) => seq)).toEqual([7, 7, 9, 9]);
});

test.each([
  [
    'the relay stays away',
    ({ isConnected }: ReturnType<typeof setUp>) => isConnected.mockReturnValue(false),
  ],
  ['somebody else signs in', ({ signInAsOther }: ReturnType<typeof setUp>) => signInAsOther()],
  [
    'the peer may not know any more',
    ({ allowsReceipt }: ReturnType<typeof setUp>) => allowsReceipt.mockReturnValue(false),
  ],
])('gives up when %s', async (_, happen) => {
  const phone = setUp();
  phone.fail();
  await phone.sendReceipt(BEN, upTo(7), 'delivered');
  happen(phone);
  await vi.runAllTimersAsync();
  expect(phone.sendPlaintext).toHaveBeenCalledOnce();
});

test('what an identity still owes when it leaves is told by nobody else, but once it is back', async () => {
  const { sendReceipt, sendPlaintext, sent, retryOwedReceipts, ...phone } = setUp();
  let fail = () => {};
  const held = new Promise<never>((_, reject) => {
    fail = () => reject(new Error('offline'));
  });
  sendPlaintext.mockReturnValueOnce(held);
  const first = sendReceipt(BEN, upTo(7), 'read');
  await vi.advanceTimersByTimeAsync(1);
  const second = sendReceipt(BEN, upTo(8), 'read');
  phone.signInAsOther();
  fail();
  await Promise.all([first, second]);
  retryOwedReceipts();
  await vi.runAllTimersAsync();
  expect(sendPlaintext).toHaveBeenCalledOnce();

  phone.signInAgain();
  retryOwedReceipts();
  await vi.runAllTimersAsync();
  expect(sent().map(([seq]) => seq)).toEqual([7, 8]);
});

test('waits for receipts on their way, but not for ever', async () => {
  const { sendReceipt, settleReceipts, sendPlaintext } = setUp();
  await settleReceipts(1000);
  sendPlaintext.mockReturnValueOnce(new Promise(() => {}));
  void sendReceipt(BEN, upTo(7), 'delivered');
  const settled = vi.fn();
  void settleReceipts(1000).then(settled);
  await vi.advanceTimersByTimeAsync(999);
  expect(settled).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(settled).toHaveBeenCalled();
});
