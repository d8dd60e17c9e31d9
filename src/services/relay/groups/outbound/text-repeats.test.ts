import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { NOBODY } from '@/lib/received-values';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { subscribeReplacedKeys } from '@/services/groups/keys/group-keyring';
import { putGivenKey, putOwnersKey } from '@/services/groups/keys/unconfirmed-keys';
import { noteTextKey } from '@/services/groups/keys/unconfirmed-texts';
import { newGroupId } from '@/services/groups/normal/group-id';
import { createTextRepeats } from './text-repeats';

const keyOf = (byte: number) => new Uint8Array(32).fill(byte);

beforeEach(() => void vi.spyOn(console, 'log').mockReturnValue());

/** A group whose chat has only its newest text in memory. */
function setUp() {
  const session = aDeviceSession();
  const { did, deviceId } = session;
  const groupId = newGroupId();
  const stored: ChatMessage[] = [];
  const chat: Conversation = {
    ...{ id: 'chat', did: NOBODY, groupId, unread: 0, muted: false },
    ...{ messages: [], hasMore: false },
  };
  const sent: number[] = [];
  const repeatText = vi.fn(async (_groupId: string, { order }: ChatMessage) => {
    await noteTextKey(did, groupId, order?.seq ?? 0);
    sent.push(order?.seq ?? 0);
  });
  const repeatLostTexts = createTextRepeats({
    account: { session: () => session, sameAccount: () => true },
    chats: {
      conversationIdForGroup: () => chat.id,
      getConversation: () => chat,
      async loadOlderMessages() {
        Object.assign(chat, { messages: [...stored], hasMore: false });
      },
    },
    ...{ repeatText, repeatPrivacyText: repeatText },
  } as never);

  return {
    ...{ sent, repeatText, repeatLostTexts: () => repeatLostTexts(groupId) },
    async write(...seqs: number[]) {
      for (const seq of seqs) {
        await noteTextKey(did, groupId, seq);
        const order = { l: seq, c: 0, dev: deviceId, seq };
        const text = { id: rowId(`${seq}`), text: 'hi', ts: Date.now(), order };
        stored.push({ ...text, fromMe: true, status: 'sent' });
      }
      Object.assign(chat, { messages: stored.slice(-1), hasMore: true });
    },
    give: (giver: string, byte: number, epoch = 3) =>
      giver === 'owner'
        ? putOwnersKey(did, groupId, epoch, keyOf(byte))
        : putGivenKey(did, groupId, { epoch, key: keyOf(byte) }, giver),
  };
}

type Give = ReturnType<typeof setUp>['give'];

test.each<[string, (give: Give) => Promise<void>, number[]]>([
  ['the owner gives another one', (give) => give('owner', 2), [5, 6]],
  ['the owner confirms it', (give) => give('owner', 1), []],
  ['one member has another one', (give) => give('ben', 2), []],
  ['most members have another one', (give) => give('ben', 2).then(() => give('cat', 2)), [5, 6]],
  [
    'the owner ends a dispute with a new key',
    (give) => give('ben', 2).then(() => give('owner', 3, 4)),
    [5, 6],
  ],
])(
  'texts that were written with a key of a member, if %s: %j go out again',
  async (_, settle, again) => {
    const { write, give, repeatLostTexts, sent } = setUp();
    await give('owner', 9, 2);
    await write(4);
    await give('mallory', 1);
    await write(5, 6);
    await repeatLostTexts();
    await settle(give);
    await write(7);
    for (const _ of ['once', 'not twice']) await repeatLostTexts();
    expect(sent).toEqual(again);
  },
);

test('texts go out again later if that fails or the app ends halfway', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { write, give, repeatLostTexts, repeatText, sent } = setUp();
  await give('mallory', 1);
  await write(5, 6);
  await give('ben', 2);
  await give('cat', 2);
  repeatText.mockImplementationOnce(repeatText.getMockImplementation() as never);
  repeatText.mockRejectedValueOnce(new Error('offline'));
  await repeatLostTexts();
  expect(sent).toEqual([5]);
  await repeatLostTexts();
  expect(sent).toEqual([5, 5, 6]);
});

test('texts go out again less often if members keep changing their minds about the key', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] });
  const { write, give, repeatLostTexts, sent } = setUp();
  await give('mallory', 1);
  await write(5);
  for (const name of ['ben', 'cat']) await give(name, 2);
  await repeatLostTexts();
  for (const name of ['max', 'eve']) await give(name, 1);
  const second = repeatLostTexts();
  await vi.advanceTimersByTimeAsync(9000);
  expect(sent).toEqual([5]);
  await vi.advanceTimersByTimeAsync(1000);
  await second;
  expect(sent).toEqual([5, 5]);
  vi.useRealTimers();
});

test('texts go out again as soon as their own key is replaced, even right after another one', async () => {
  const { write, give, repeatLostTexts, sent } = setUp();
  for (const epoch of [2, 3]) await give('mallory', 1, epoch);
  await write(5);
  onTestFinished(subscribeReplacedKeys(() => void repeatLostTexts()));
  for (const epoch of [2, 3]) await give('owner', 2, epoch);
  await expect.poll(() => sent).toEqual([5]);
});
