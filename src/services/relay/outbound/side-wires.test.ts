import { hexToBytes } from '@noble/hashes/utils.js';
import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { decodeEnvelope } from '@/services/relay/content-envelope';
import { createMessageWireActions } from '@/services/relay/message-wire-actions';
import type { SendOptions } from '@/services/relay/plaintext-sender';
import { MSG_TYPE } from '@/services/wire/message-types';
import { createSideWires } from './side-wires';

const BEN = canonicalDid('b'.repeat(32));
const DEVICE = 'd'.repeat(32);

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

function setUp() {
  const own = aDeviceSession();
  const ports = {
    session: vi.fn(() => own as typeof own | null),
    sameAccount: vi.fn(() => true),
    sendPlaintext: vi.fn(async (_peer: string, _plaintext: Uint8Array, _options?: SendOptions) => ({
      seq: 1,
      hlc: { l: 1, c: 0 },
    })),
    rememberMeetingAnswer: vi.fn(),
    ownMeetings: () => [{ meetingId: 'm', deviceId: own.deviceId, ts: 7, apiUrl: 'https://sfu' }],
    accept: vi.fn(async () => 5),
    sleep: vi.fn(async () => {}),
  };
  const sent = () => {
    const [peer, content, options] = ports.sendPlaintext.mock.calls[0] ?? [];
    return { peer, options, content: decodeEnvelope(content ?? new Uint8Array()) };
  };
  const neighbours = { ...ports, account: ports, meetingAnswers: ports, signaling: ports };
  return {
    ...ports,
    own,
    sent,
    ...createSideWires(neighbours),
    ...createMessageWireActions(neighbours),
  };
}

test('the own devices hear that a call was taken, if not at the first attempt', async () => {
  const { answerConference, accept, sleep, own, rememberMeetingAnswer } = setUp();
  accept.mockRejectedValueOnce(new Error('offline')).mockRejectedValueOnce(new Error('offline'));
  expect(await answerConference(own.did, 'm')).toBe(5);
  expect(sleep.mock.calls).toEqual([[0], [500], [1500]]);
  expect(new Set(accept.mock.calls.map((call) => JSON.stringify(call))).size).toBe(1);
  expect(rememberMeetingAnswer).toHaveBeenCalledOnce();

  accept.mockRejectedValue(new Error('offline'));
  await expect(answerConference(own.did, 'm')).rejects.toThrow('offline');
});

test('the own devices hear again at which servers this one has joined meetings', async () => {
  const { repeatMeetingAnswers, accept, own } = setUp();
  await repeatMeetingAnswers();
  const device = hexToBytes(own.deviceId);
  expect(accept.mock.calls).toEqual([[own.did, 'm', device, 7, 'https://sfu']]);
});

test('not when somebody else is signed in by now, or the call is long over', async () => {
  const { answerConference, accept, sameAccount, session, sleep, own } = setUp();
  sameAccount.mockReturnValueOnce(false);
  await expect(answerConference(own.did, 'm')).rejects.toThrow('account changed');
  vi.useFakeTimers();
  sleep.mockImplementationOnce(async () => void vi.advanceTimersByTime(60_001));
  await expect(answerConference(own.did, 'm')).rejects.toThrow('expired');
  vi.useRealTimers();
  session.mockReturnValueOnce(null);
  await expect(answerConference(own.did, 'm')).rejects.toThrow('no device session');
  expect(accept).not.toHaveBeenCalled();
});

test('a change of the groups that nobody hears of is no failure', async () => {
  const { sendMyGroupsSyncNotice, sendPlaintext, own } = setUp();
  sendPlaintext.mockRejectedValueOnce(new Error('offline'));
  await sendMyGroupsSyncNotice();
  const options = { messageType: MSG_TYPE.ACCOUNT_SYNC };
  expect(sendPlaintext).toHaveBeenCalledExactlyOnceWith(own.did, expect.anything(), options);
});

test('a meeting envelope is for the device that has a session, or else for all', async () => {
  const { prepareMeetingEnvelope, sendPlaintext } = setUp();
  const device = new Uint8Array(16);
  const plaintext = Uint8Array.of(1);
  const sealFor = (isSealable: (deviceHex?: string) => boolean) =>
    sendPlaintext.mockImplementation(
      async (_peer, _plaintext, { deviceHex, envelopeSink } = {}) => {
        if (isSealable(deviceHex)) envelopeSink?.(Uint8Array.of(deviceHex ? 1 : 2));
        return null as never;
      },
    );
  sealFor(() => true);
  expect(await prepareMeetingEnvelope(BEN, plaintext, device)).toEqual(Uint8Array.of(1));
  sealFor((deviceHex) => !deviceHex);
  expect(await prepareMeetingEnvelope(BEN, plaintext, device)).toEqual(Uint8Array.of(2));
  sealFor(() => false);
  await expect(prepareMeetingEnvelope(BEN, plaintext)).rejects.toThrow('no eligible devices');
});

test.each([
  { change: 'add', op: 1 },
  { change: 'remove', op: 2 },
] as const)('a reaction names its message: $change', async ({ change, op }) => {
  const { sendReactionWire, sent } = setUp();
  await sendReactionWire(BEN, rowId(`${DEVICE}:42`), '👍', change);
  const { content, options } = sent();
  expect(content.reaction).toMatchObject({ emoji: '👍', op });
  expect(Buffer.from(content.reaction?.targetMsgId ?? []).toString()).toBe(`${DEVICE}:42`);
  const anchorMsgId = { senderDeviceId: expect.any(Uint8Array), senderSeq: 42 };
  expect(options).toEqual({ messageType: MSG_TYPE.REACTION, anchorMsgId });
});

test('an edit carries the text, the clock and the preview, once its message has gone out', async () => {
  const { sendEditWire, sendReactionWire, sendPlaintext, sent } = setUp();
  await sendEditWire(BEN, rowId('m1x2-3'), 'too early');
  await sendReactionWire(BEN, rowId('m1x2-3'), '👍', 'add');
  expect(sendPlaintext).not.toHaveBeenCalled();

  const preview = { url: 'https://example.org', title: 'Example' };
  await sendEditWire(BEN, rowId(`${DEVICE}:42`), 'new', { l: 5, c: 1 }, preview, 7);
  const { content, options } = sent();
  expect(content).toMatchObject({ bodyInline: 'new', linkPreview: preview, editedAt: 7 });
  expect(options?.anchorHlc).toEqual({ l: 5, c: 1 });
});
