import { beforeEach, expect, test, vi } from 'vitest';
import { configureMessageDeps } from '@/core/message-deps';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { CALL_MSG_TYPE, MSG_TYPE } from '@/services/wire/message-types';
import { gatedProcess, hasBufferedSelfSync, passOpened, resetInboundGate } from './inbound-gate';
import { RELEASED_MAX } from './order-gate';

const OWN = new Uint8Array(16).fill(1);
const PEER = new Uint8Array(16).fill(2);
const PEER_HEX = '02'.repeat(16);
const OWN_DEVICE = new Uint8Array(16).fill(3);
const DEVICE = new Uint8Array(16).fill(4);

const kv = new Map<string, unknown>();
const unreadable = new Set<RelayEnvelope>();
const decrypt = vi.fn((message: RelayEnvelope) =>
  unreadable.has(message) ? null : new Uint8Array([message.seq]),
);

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000 });
  kv.clear();
  decrypt.mockClear();
  resetInboundGate();
  configureMessageDeps({
    kv: {
      get: async (key) => kv.get(key) ?? null,
      set: async (key, value) => void kv.set(key, value),
      remove: async () => {},
      keysWithPrefix: async () => [],
      removeMany: async () => {},
    },
  });
  return () => vi.useRealTimers();
});

/** The message at a position of the peer's chain. Its number is one higher than the position. */
function at(position: number, messageType: number = MSG_TYPE.MESSAGE, chain = 5): RelayEnvelope {
  const wrap = new Uint8Array(48).fill(chain);
  new DataView(wrap.buffer).setUint32(36, position);
  return {
    sender: PEER,
    receiver: OWN,
    deviceId: DEVICE,
    seq: position + 1,
    hlc: { l: position, c: 0 },
    timestamp: position,
    serverTimestamp: 0,
    messageType,
    bundle: {
      senderId: PEER,
      body: new Uint8Array([position]),
      wraps: [{ tag: OWN_DEVICE, wrap }],
      sigSigner: new Uint8Array(),
    },
  };
}

type Options = Parameters<typeof gatedProcess>[4];
const run = (messages: RelayEnvelope[], options?: Options) =>
  gatedProcess(messages, OWN, decrypt, OWN_DEVICE, options);

/**
 * Passes a batch through the gate and commits it. Returns the positions in the peer's chain of the
 * messages that the gate lets through, with "?" for one that couldn't be decrypted.
 */
async function take(messages: RelayEnvelope[], options?: Options): Promise<(number | '?')[]> {
  const batch = await run(messages, options);
  await batch.commit();
  return batch.messages.map(({ seq, plaintext }) => (plaintext ? seq - 1 : '?'));
}

const page = (reachedEnd = false) => ({ page: { peer: PEER_HEX, reachedEnd } });

test('what is early waits, and a gap ends with the third pull or the last page', async () => {
  expect(await take([at(0), at(2)])).toEqual([0]);
  expect((await run([at(3)])).gapPending).toBe(true);
  const held = at(4);
  const pulled = await run([held], page());
  expect(pulled.pendingOnPage).toEqual(new Set([held]));
  expect(await take([at(4)], page())).toEqual([]);
  expect(await take([at(4)], page())).toEqual([2, 3, 4]);
  expect(await take([at(1)])).toEqual([1]);

  expect(await take([at(6)])).toEqual([]);
  expect(await take([], page(true))).toEqual([6]);
});

test('after a restart it goes on where it was, but takes an aborted batch again', async () => {
  await take([at(0), at(1)]);
  resetInboundGate();
  expect(await take([at(1), at(2)])).toEqual([2]);

  const aborted = await run([at(3)]);
  aborted.abort();
  await aborted.commit();
  expect(await take([at(3)])).toEqual([3]);
});

test('nothing waits for what came through a meeting', async () => {
  for (const position of [0, 1]) await passOpened(at(position), '03'.repeat(16));
  resetInboundGate();
  expect(await take([at(2)])).toEqual([2]);
});

test('a long chain is remembered whole', async () => {
  const all = Array.from({ length: 600 }, (_, position) => at(position));
  for (let start = 0; start < 600; start += 50) {
    expect(await take(all.slice(start, start + 50))).toHaveLength(50);
  }
  expect(await take(all.slice(0, 300))).toEqual([]);
  resetInboundGate();
  expect(await take([at(599), at(600)])).toEqual([600]);
});

const from = (first: number, count: number) =>
  Array.from({ length: count }, (_, index) => at(first + index));

test('behind a gap that was given up, hundreds are not opened again', async () => {
  await take(from(1, 400), page(true));
  expect(await take(from(1, 50), page())).toEqual([]);
});

test('after a restart, a page is not held by what was given out, however much that is', async () => {
  await take([at(9999)], page(true));
  resetInboundGate();
  await take(from(2, RELEASED_MAX), page());
  const batch = await run([at(1)], page());
  expect(batch.messages).toHaveLength(1);
  expect(batch.pendingOnPage).toBeUndefined();
});

test('a forged number and time do not make later messages pass for repeats', async () => {
  await take([{ ...at(0), seq: 2 ** 40, timestamp: 2 ** 50 }]);
  resetInboundGate();
  const later = { ...at(1), timestamp: Date.now() + 61_000 };
  await take([later]);
  expect(decrypt).toHaveBeenLastCalledWith(later);
});

test('a likely repeat that does not open is tried once, and saves nothing', async () => {
  await take([at(9)], page(true));
  resetInboundGate();
  const [before, repeat] = [structuredClone(kv), at(0)];
  decrypt.mockClear().mockReturnValueOnce(null);
  await take([repeat], page());
  await take([repeat], page());
  expect(decrypt).toHaveBeenCalledExactlyOnceWith({ ...repeat, mayBeRepeat: true });
  expect(kv).toEqual(before);
});

test('calls go ahead, but not too far, and are opened once', async () => {
  const call = at(5, CALL_MSG_TYPE.INVITE_AUDIO);
  const onCallSignal = vi.fn(async () => {});
  expect(await take([call], { onCallSignal })).toEqual([]);
  expect(onCallSignal).toHaveBeenCalledOnce();
  expect(await take([at(6, CALL_MSG_TYPE.CANCEL), at(7, MSG_TYPE.ACCOUNT_SYNC)])).toEqual([6, 7]);
  onCallSignal.mockRejectedValueOnce(new Error('busy'));
  expect(await take([at(8, CALL_MSG_TYPE.HANGUP)], { onCallSignal })).toEqual([8]);
  expect(await take([at(201, CALL_MSG_TYPE.INVITE_AUDIO)])).toEqual([]);

  decrypt.mockClear();
  expect(await take([0, 1, 2, 3, 4, 9].map((position) => at(position)))).toEqual([
    0, 1, 2, 3, 4, 9,
  ]);
  expect(decrypt).toHaveBeenCalledTimes(6);
});

test('the very first message is taken though a call overtook it and the talk went on', async () => {
  expect(await take([at(1, CALL_MSG_TYPE.INVITE_AUDIO)])).toEqual([1]);
  expect(await take([{ ...at(0, MSG_TYPE.MESSAGE, 6), seq: 3 }])).toEqual([2]);
  resetInboundGate();
  expect(await take([at(0)])).toEqual([0]);
});

test('a call that does not open is tried again later, and in its turn', async () => {
  const call = at(1, CALL_MSG_TYPE.INVITE_AUDIO);
  unreadable.add(call);
  const tries = async (afterMs: number) => {
    vi.advanceTimersByTime(afterMs);
    decrypt.mockClear();
    await take([call]);
    return decrypt.mock.calls.length;
  };
  expect([await tries(0), await tries(14_999), await tries(1), await tries(15_000)]).toEqual([
    1, 0, 1, 0,
  ]);
  unreadable.delete(call);
  expect(await take([at(0)])).toEqual([0, 1]);
});

test('what does not open holds up nobody, and a receipt that does not is dropped', async () => {
  const [text, receipt] = [at(0), at(1, MSG_TYPE.READ)];
  unreadable.add(text).add(receipt);
  expect(await take([text, receipt, at(2)])).toEqual(['?', 2]);
  expect(await take([text, receipt])).toEqual([]);
});

test('copies of the own writing that wait are known', async () => {
  const copy = { ...at(1), sender: OWN, receiver: PEER };
  await take([copy]);
  expect(hasBufferedSelfSync(OWN)).toBe(true);
  await take([{ ...at(0), sender: OWN, receiver: PEER }]);
  expect(hasBufferedSelfSync(OWN)).toBe(false);
});

test.each([
  ['gives up a gap only at its end', [at(1), at(0), at(2), at(4)], [[0], [1], [2, 4]]],
  ['tries a second one for a place last', [at(0), { ...at(0), seq: 9 }, at(1)], [[0], [8, 1]]],
  ['stays whole with several chains', [at(0), at(1), at(0, MSG_TYPE.EDIT, 6)], [[0, 0, 1]]],
])('a page that is asked to give way %s', async (_, messages, expected) => {
  const batches: number[][] = [];
  for (let isCutShort = true; isCutShort; ) {
    const batch = await run(messages, { ...page(true), mustGiveWay: () => true });
    await batch.commit();
    batches.push(batch.messages.map(({ seq }) => seq - 1));
    isCutShort = batch.isCutShort;
  }
  expect(batches).toEqual(expected);
  expect(decrypt).toHaveBeenCalledTimes(messages.length);
});
