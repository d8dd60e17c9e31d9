import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { primitives } from '@/platform/primitives';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { chat, holding, message, OWN_DEVICE, PEER, rowId } from './chat-fixture';
import {
  ambiguousPrivacyAnchor,
  anchorFromLocalId,
  privacyMessageRowId,
  privacyReadReference,
} from './message-ids';
import { createReceiptApplication } from './receipt-application';
import {
  EMPTY_EXCLUSION_STATE,
  isExcluded,
  MAX_EXCLUSION_RANGES,
  normalizeAndCap,
  noteAccepted,
  noteRejected,
  resolveReceiptApply,
} from './receipt-exclusions';
import { confirmedConversationRowId } from './send-confirmation';

const OTHER_DEVICE = 'e2'.repeat(16);
const KEY = 'ab'.repeat(32);

const own = (seq: number, rest: Partial<ChatMessage> = {}) =>
  message(`${OWN_DEVICE}:${seq}`, seq, {
    ...{ fromMe: true, status: 'sent', sentSeq: seq, sentDev: OWN_DEVICE },
    ...rest,
  });

function setUp(conversation: Conversation) {
  const state = holding(conversation);
  const writeMessages = vi.fn();
  const repairLost = vi.fn(async () => {});
  const isStored = vi.fn((_message: ChatMessage) => true);
  const statuses = () =>
    state.conversations[0]?.messages.map(({ status }) => status ?? 'none').join(' ');
  const ends = (expected: string) => vi.waitFor(() => expect(statuses()).toBe(expected));
  const lostTexts = { repairLost, isStored };
  const receipts = createReceiptApplication(state, { writeMessages, lostTexts });
  return { state, writeMessages, lostTexts, statuses, ends, ...receipts };
}

const upTo = (seq: number, deviceHex = OWN_DEVICE) => [{ deviceHex, seq }];

test('a receipt leads own messages on, up to its mark and never back', async () => {
  const messages = [
    own(1, { status: 'read' }),
    own(2, { status: 'failed' }),
    own(3, { status: 'sending' }),
    own(4),
    own(5, { sentDev: undefined }),
    own(6, { sentDev: OTHER_DEVICE }),
    own(7),
    message('theirs', 8),
  ];
  const { markSentDelivered, markSentRead, ends, writeMessages } = setUp(chat({ messages }));

  markSentDelivered(PEER, upTo(6, OWN_DEVICE.toUpperCase()), new Map([[OWN_DEVICE, [[4, 4]]]]));
  await ends('read failed delivered sent delivered sent sent none');
  expect(writeMessages).toHaveBeenLastCalledWith('c1', [
    expect.objectContaining({ id: `${OWN_DEVICE}:3`, status: 'delivered' }),
    expect.objectContaining({ id: `${OWN_DEVICE}:5`, status: 'delivered' }),
  ]);

  markSentRead(PEER, [...upTo(6, OTHER_DEVICE), ...upTo(7)]);
  await ends('read failed read read read read read none');
  markSentDelivered(PEER, upTo(7));
  await ends('read failed read read read read read none');
});

test('a receipt does not cover what a relay has lost, until that has arrived', async () => {
  const { markSentDelivered, markSentRead, lostTexts, statuses, ends } = setUp(
    chat({ messages: [own(1), own(2), own(3)] }),
  );
  lostTexts.isStored.mockImplementation(({ sentSeq }) => sentSeq !== 1);
  markSentDelivered(PEER, upTo(3));
  expect(statuses()).toBe('sent sent delivered');
  await ends('sent delivered delivered');
  markSentRead(PEER, upTo(3));
  expect(statuses()).toBe('sent read read');
  markSentDelivered(PEER, upTo(1));
  expect(statuses()).toBe('read read read');
});

test('what a receipt covers is not forgotten if the app ends before it has arrived', async () => {
  const first = setUp(chat({ messages: [own(1), own(2)] }));
  first.lostTexts.repairLost.mockRejectedValue(new Error('the store is away'));
  vi.spyOn(console, 'warn').mockReturnValue();
  first.markSentRead(PEER, upTo(2));
  const [, written = []] = first.writeMessages.mock.lastCall ?? [];

  const { reviewSentTexts, statuses, ends } = setUp(chat({ messages: written }));
  expect(statuses()).toBe('sent read');
  reviewSentTexts();
  await ends('read read');
});

test.each([
  { named: 'by its mark', kind: 'direct', dev: OWN_DEVICE, mark: 2, ends: 'delivered delivered' },
  { named: 'by its mark', kind: 'privacy', dev: KEY, mark: 2, ends: 'read read' },
  { named: 'below that of another device', kind: 'privacy', dev: KEY, mark: 9, ends: 'sent read' },
] as const)(
  'a receipt that comes before the answer counts after it: $kind, $named',
  async (row) => {
    const { kind, dev, mark } = row;
    const text = 'hi';
    const sending = (seq: number) =>
      message(`m${seq}`, seq, {
        ...{ fromMe: true, status: 'sending', order: { l: seq, c: 0, dev: dev.slice(0, 32), seq } },
        text,
      });
    const { state, statuses, ends, ...receipts } = setUp(
      chat({
        kind,
        groupId: kind === 'privacy' ? 'g' : undefined,
        messages: [sending(1), sending(2)],
      }),
    );
    const reference = bytesToHex(primitives.sha256(utf8ToBytes(`${dev}:2\0${text}`)));
    const references = mark === 2 ? undefined : [reference];
    if (kind === 'privacy') receipts.markGroupSentRead('g', upTo(mark, dev), references);
    else receipts.markSentDelivered(PEER, upTo(mark));
    expect(statuses()).toBe('sending sending');

    const confirm = (seq: number) => {
      state.replace('c1', (entry) => ({
        ...entry,
        messages: entry.messages.map((sent) =>
          sent.id === `m${seq}`
            ? own(seq, { id: rowId(`${dev}:${seq}`), sentDev: dev, text })
            : sent,
        ),
      }));
      receipts.applyEarlyReceipts('c1', rowId(`${dev}:${seq}`));
    };
    // The receipt names the second message, so it has no effect before the relay confirms that one.
    confirm(1);
    expect(statuses()).toBe('sent sending');
    confirm(2);
    await ends(row.ends);
  },
);

test('a receipt that names many texts is applied once with the answer to each', () => {
  const sent = Array.from({ length: 10 }, (_, index) => {
    const seq = index + 1;
    const order = { l: seq, c: 0, dev: KEY.slice(0, 32), seq };
    return own(seq, { id: rowId(`${KEY}:${seq}`), sentDev: KEY, order });
  });
  const messages = sent.map(({ sentSeq, ...text }) => ({
    ...text,
    ...{ id: rowId(`m${sentSeq}`), status: 'sending' as const },
  }));
  const { state, lostTexts, statuses, markGroupSentRead, applyEarlyReceipts } = setUp(
    chat({ kind: 'privacy', groupId: 'g', messages }),
  );
  const references = sent.map((text) => privacyReadReference(text) ?? '');
  markGroupSentRead('g', upTo(sent.length, KEY), references);
  for (const [index, text] of sent.entries()) {
    state.replace('c1', (entry) => ({ ...entry, messages: entry.messages.with(index, text) }));
    applyEarlyReceipts('c1', text.id);
  }
  expect(statuses()).toBe(sent.map(() => 'read').join(' '));
  expect(lostTexts.repairLost).toHaveBeenCalledTimes(1 + sent.length);
});

test('in a group, messages of an unknown device stay as they are', () => {
  const messages = [own(1, { sentDev: undefined }), own(2)];
  const { markGroupSentRead, statuses } = setUp(chat({ kind: 'group', groupId: 'g', messages }));
  markGroupSentRead('g', upTo(2));
  expect(statuses()).toBe('sent read');
});

test('receipts of private groups are about texts, not just numbers', () => {
  const mine = (id: string, seq: number, rest = {}) =>
    own(seq, { id: rowId(`${KEY}:${id}`), sentDev: KEY, ...rest });
  const edits = [{ text: 'first', ts: 1 }];
  const messages = [
    mine('5', 5, { text: 'one' }),
    mine('5~ff', 5, { text: 'two' }),
    mine('6', 6, { sentDev: KEY.slice(0, 32), text: 'now', edits }),
  ];
  const conversation = chat({ kind: 'privacy', groupId: 'g', messages });

  const { markGroupSentRead, statuses, state } = setUp(conversation);
  markGroupSentRead('g', upTo(6, KEY), []);
  expect(statuses()).toBe('sent sent sent');
  markGroupSentRead('g', upTo(6, KEY));
  expect(statuses()).toBe('sent sent read');
  expect(state.conversations[0]?.messages[2]?.sentDev).toBe(KEY);

  const reference = bytesToHex(primitives.sha256(utf8ToBytes(`${KEY}:5\0two`)));
  markGroupSentRead('g', upTo(6, KEY), [reference]);
  expect(statuses()).toBe('sent read read');

  const [, , edited] = messages;
  const sourceReference = bytesToHex(primitives.sha256(utf8ToBytes(`${KEY}:6\0first`)));
  expect(edited && privacyReadReference(edited)).toBe(sourceReference);
  expect(privacyReadReference(message(`${KEY}:05`, 1))).toBeUndefined();
  expect(privacyReadReference(message(`${KEY}:5`, 1, { system: true }))).toBeUndefined();
});

test('row ids tell which message peers mean', () => {
  for (const id of ['abc:12', 'abc:12~ff']) {
    expect(anchorFromLocalId(rowId(id))).toEqual({ deviceHex: 'abc', seq: 12 });
  }
  for (const id of ['abc:0', ':5', 'abc:', 'm1x2y3-7', 'abc:1.5']) {
    expect(anchorFromLocalId(rowId(id)), id).toBeNull();
  }

  const hash = bytesToHex(primitives.sha256(utf8ToBytes('new')));
  const taken = message('K:5', 1, { text: 'edited', edits: [{ text: 'old', ts: 1 }] });
  expect(privacyMessageRowId(rowId('K:5'), 'new', undefined)).toBe('K:5');
  expect(privacyMessageRowId(rowId('K:5'), 'new', taken)).toBe(`K:5~${hash}`);
  expect(privacyMessageRowId(rowId('K:5'), 'old', taken)).toBe('K:5');
  expect(privacyMessageRowId(rowId('K:5'), 'new', { ...taken, undecryptable: true })).toBe('K:5');
  const byPeer = chat({ kind: 'group', messages: [message('K:5', 1, { senderDid: PEER })] });
  const confirmation = { seq: 5, deviceHex: 'K' };
  expect(confirmedConversationRowId(confirmation, byPeer, 'new')).toBe(`K:5~${hash}`);

  const messages = [message('K:5', 1), message('K:5~ff', 2), message('K:6', 3)];
  const group = chat({ kind: 'privacy', groupId: 'g', messages });
  expect(ambiguousPrivacyAnchor(group, rowId('K:5'))).toBe(true);
  expect(ambiguousPrivacyAnchor(group, rowId('K:6'))).toBe(false);
  expect(ambiguousPrivacyAnchor({ ...group, kind: 'group' }, rowId('K:5'))).toBe(false);
});

test('refused messages make ranges', () => {
  const first = noteRejected(EMPTY_EXCLUSION_STATE, 3);
  expect(first).toEqual({ ranges: [[3, 3]], open: true });
  // Messages missing between two that this device refused count as refused too.
  expect(noteRejected(first, 7)).toEqual({ ranges: [[3, 7]], open: true });
  const closed = noteRejected({ ...first, open: false }, 7);
  expect(closed.ranges).toEqual([
    [3, 3],
    [7, 7],
  ]);
  expect(noteRejected({ ranges: [[3, 7]], open: false }, 5)).toEqual({
    ...{ ranges: [[3, 7]], open: true },
  });
  expect(noteAccepted({ ranges: [[3, 7]], open: true }, 5)).toEqual({
    ranges: [
      [3, 4],
      [6, 7],
    ],
    open: false,
  });
  expect(noteAccepted(first, 3).ranges).toEqual([]);
  expect(noteAccepted({ ranges: [[3, 7]], open: false }, 5, 9).ranges).toEqual([[3, 4]]);
  expect(
    normalizeAndCap([
      [4, 6],
      [1, 3],
      [5, 5],
    ]),
  ).toEqual([[1, 6]]);
  expect(isExcluded([[3, 7]], 7)).toBe(true);
  expect(isExcluded([[3, 7]], 8)).toBe(false);
});

test('too many ranges lose their smallest gap', () => {
  const starts = [0, 10, 12, 14];
  while (starts.length <= MAX_EXCLUSION_RANGES) starts.push((starts.at(-1) ?? 0) + 10);
  const capped = normalizeAndCap(starts.map((seq) => [seq, seq]));
  expect(capped).toHaveLength(MAX_EXCLUSION_RANGES);
  expect(capped.slice(0, 3)).toEqual([
    [0, 0],
    [10, 12],
    [14, 14],
  ]);
});

test('marks in the open acknowledge no more than readable receipts did', () => {
  const exclusions = new Map([['aa', [[2, 3]] as const]]);
  const cached = { w: new Map([['aa', 5]]), exclusions };
  const ackMarks = [
    { deviceHex: 'AA', seq: 9 },
    { deviceHex: 'bb', seq: 9 },
  ];
  const hidden = { decoded: null, ackMarks };
  expect(resolveReceiptApply(hidden)).toEqual({ apply: null });
  expect(resolveReceiptApply({ ...hidden, cached })).toEqual({
    apply: { marks: [{ deviceHex: 'AA', seq: 5 }], exclusions },
  });

  const marks = [
    { deviceHex: 'AA', seq: 4 },
    { deviceHex: 'bb', seq: 1 },
  ];
  const w = new Map([
    ['aa', 5],
    ['bb', 1],
  ]);
  expect(resolveReceiptApply({ decoded: { marks }, ackMarks, cached })).toEqual({
    apply: { marks, exclusions: new Map() },
    cache: { w, exclusions: new Map() },
  });

  const invented = Array.from({ length: 5000 }, (_, seq) => ({ deviceHex: `${seq}`, seq }));
  const { cache } = resolveReceiptApply({ decoded: { marks: invented }, ackMarks, cached });
  expect(cache?.w.size).toBe(100);
  expect(cache?.w.get('aa')).toBe(5);
});
