import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { configureMessageDeps } from '@/core/message-deps';
import { nextTurn } from '@/platform/next-turn';
import { aDeviceSession, BODY } from '@/services/e2ee/device-session-fixture';
import { CALL_MSG_TYPE, MSG_TYPE } from '@/services/wire/message-types';
import { encodeMessage } from '@/services/wire/relay-codec';
import { createRealtimeIngress } from './realtime-ingress';
import { messageFromEnvelope, type RelayEnvelope } from './relay-envelope';

const ownDid = Uint8Array.from(Buffer.from(BODY, 'hex'));
const session = aDeviceSession();

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  configureMessageDeps({});
});

const aMessage = (seq: number, messageType: number = MSG_TYPE.MESSAGE, by = 2): RelayEnvelope => ({
  sender: by === 0 ? ownDid : new Uint8Array(16).fill(by),
  receiver: ownDid,
  deviceId: new Uint8Array(16).fill(by),
  seq,
  hlc: { l: 0, c: 0 },
  timestamp: 0,
  serverTimestamp: 0,
  messageType,
  plaintext: new Uint8Array(),
  bundle: {
    senderId: new Uint8Array(),
    body: new Uint8Array(),
    wraps: [],
    sigSigner: new Uint8Array(),
  },
});

function setUp() {
  const ports = {
    session: vi.fn((): typeof session | null => session),
    deps: vi.fn((): never | null => null),
    sameAccount: vi.fn(() => true),
    waitForBlockList: vi.fn(async () => true),
    journalFor: () => async () => {},
    openSettlement: () => async () => {},
    mergeGuarded: vi.fn(async () => true),
    noteRealtimeUndecryptable: async () => {},
    recovered() {},
    callRefLink: () => 'meeting',
    allowsIncomingMsg: (sender: string) => !sender.endsWith('09'),
    sendReceipt: vi.fn(async () => {}),
    traceReceive: vi.fn(),
    pullSelfSyncGap: async () => {},
    catchUp: vi.fn(),
    beginMergeBatch() {},
    endMergeBatch() {},
  };
  const neighbours = { account: ports, chats: ports, callRefs: ports, journal: ports };
  const ingress = createRealtimeIngress({ ...ports, ...neighbours, recovery: ports });
  return { ...ports, ingress };
}

test('a sender hears once of the newest message that has opened', () => {
  const { ingress, sendReceipt } = setUp();
  ingress.fireDelivered([
    ...[4, 7, 5].map((seq) => aMessage(seq)),
    aMessage(8, MSG_TYPE.REACTION),
    { ...aMessage(1_000_000), plaintext: null },
    aMessage(9, CALL_MSG_TYPE.INVITE_AUDIO),
    aMessage(3, MSG_TYPE.MESSAGE, 0),
    aMessage(3, MSG_TYPE.MESSAGE, 9),
  ]);
  ingress.fireDelivered([aMessage(6)]);
  const receipt = (seq: number) =>
    [`did:zq:${'02'.repeat(16)}`, [{ deviceHex: '02'.repeat(16), seq }], 'delivered'] as const;
  expect(sendReceipt.mock.calls).toEqual([receipt(7)]);
  // A relay had lost this message, so that its sender has sent it again.
  ingress.fireDelivered([{ ...aMessage(2), timestamp: 9000 }]);
  ingress.fireDelivered([aMessage(6)]);
  expect(sendReceipt.mock.calls).toEqual([receipt(7), receipt(2)]);
});

test.each([
  ['blocklist_unavailable', session, true],
  ['account_changed', session, false],
  ['no_account', null, true],
] as const)(
  'without a list of who is blocked nothing is taken in: %s',
  async (stage, own, same) => {
    const { ingress, waitForBlockList, traceReceive, mergeGuarded, ...ports } = setUp();
    waitForBlockList.mockResolvedValue(false);
    ports.session.mockReturnValue(own);
    ports.sameAccount.mockReturnValue(same);
    await ingress.onIncoming(encodeMessage(messageFromEnvelope(aMessage(1))), ownDid);
    expect(traceReceive.mock.calls.map(([name]) => name)).toEqual(['incoming', stage]);
    expect(mergeGuarded).not.toHaveBeenCalled();
  },
);

test('a live message that could not be merged is seen to before the next sync', async () => {
  const { ingress, mergeGuarded, catchUp } = setUp();
  mergeGuarded.mockResolvedValueOnce(false);
  await ingress.onIncoming(encodeMessage(messageFromEnvelope(aMessage(1))), ownDid);
  expect(catchUp).toHaveBeenCalledExactlyOnceWith(`did:zq:${'02'.repeat(16)}`);
});

test('a live message is merged without a break, in which the next one would overtake it', async () => {
  const { ingress, mergeGuarded } = setUp();
  // The thread seems so busy that any work would take a break.
  let ms = 0;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => {
    ms += 5;
    return ms;
  });
  onTestFinished(() => clock.mockRestore());
  void ingress.onIncoming(encodeMessage(messageFromEnvelope(aMessage(1))), ownDid);
  await nextTurn();
  expect(mergeGuarded).toHaveBeenCalledOnce();
});

test('a call that two pushes bring is taken in once', async () => {
  const { ingress, deps, mergeGuarded } = setUp();
  const payload = encodeMessage(messageFromEnvelope(aMessage(1, CALL_MSG_TYPE.INVITE_AUDIO)));
  const ingest = () => ingress.ingestPushedCall(payload, 'ref');
  expect(await ingest()).toBe(false);

  // Both calls of `ingestPushedCall` check that there are keys. In between, `receive` gets null
  // instead of keys, so that it doesn't try to decrypt this message, which isn't encrypted.
  deps
    .mockReturnValueOnce({} as never)
    .mockReturnValueOnce(null)
    .mockReturnValue({} as never);
  expect(await Promise.all([ingest(), ingest()])).toEqual([true, true]);
  expect(mergeGuarded).toHaveBeenCalledOnce();
  expect(ingress.pushedCallInFlight.size).toBe(0);
});
