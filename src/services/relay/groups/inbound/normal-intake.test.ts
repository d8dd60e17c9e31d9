import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { NOBODY } from '@/lib/received-values';
import type { ChatMessage } from '@/services/chat/chat-records';
import { canonicalIdOf } from '@/services/chat/messages/message-ids';
import { utf8Decode } from '@/services/crypto/utf8';
import { noteMuteAll } from '@/services/groups/device-store/known-mutes';
import { putGivenKey, putOwnersKey } from '@/services/groups/keys/unconfirmed-keys';
import type {
  openGroupIncoming,
  sealGroupOutgoing,
} from '@/services/groups/normal/group-message-sealing';
import { getGroup } from '@/services/groups/requests/group-requests';
import { cachedGroupMembers, listMembers } from '@/services/groups/requests/group-roster';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { knownEpoch, noteStoreEpoch } from '@/services/groups/requests/known-epochs';
import { buildGroupBundle, openGroupBundleRaw } from '@/services/groups/wire/group-bundle';
import { frameGroupSystem, frameMeetingRecord } from '@/services/groups/wire/group-system-frames';
import {
  publishGroupMessage,
  publishGroupReadReceipt,
} from '@/services/groups/wire/group-transport';
import { aSigner, aTopic, GROUP, stampOf } from '@/services/groups/wire/group-wire-fixture';
import { decodeGroupBundle, encodeGroupBundle, type Message } from '@/services/wire/relay-codec';
import { NO_MEMBER } from './intake';
import { createNormalIntake } from './normal-intake';

vi.mock('@/services/groups/requests/group-requests', () => ({
  getGroup: vi.fn(async (groupId: string) => noteStoreEpoch(groupId, 3)),
}));
vi.mock('@/services/groups/requests/group-roster', () => ({
  cachedGroupMembers: vi.fn(() => []),
  listMembers: vi.fn(async () => []),
}));
/** Everybody has the key of epoch 0. A text that names an epoch is encrypted with that one's key. */
vi.mock('@/services/groups/normal/group-message-sealing', () => ({
  async sealGroupOutgoing(...[signer, groupId, head, body]: Parameters<typeof sealGroupOutgoing>) {
    const keyEpoch = Number(/epoch (\d+)/.exec(`${body}`)?.[1] ?? 0);
    const bundle = buildGroupBundle(signer, groupId, keyEpoch, head, KEY, body);
    return { keyEpoch, content: encodeGroupBundle(bundle) };
  },
  async openGroupIncoming(...[, , content, ...from]: Parameters<typeof openGroupIncoming>) {
    const bundle = decodeGroupBundle(content);
    if (bundle.keyEpoch > 0) return { status: 'held', keyEpoch: bundle.keyEpoch };
    const raw = openGroupBundleRaw(bundle, KEY, ...from);
    return { status: 'ok', raw, text: utf8Decode(raw) };
  },
}));

const KEY = new Uint8Array(32).fill(7);
const [ann, ben, cat, dan, eve] = ['a1', 'b2', 'c3', 'd4', 'ee'].map(aSigner);
const READER = canonicalDid('d4'.repeat(16));

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, 'warn').mockReturnValue();
});

/** Ann's group. Ben is a member, Cat has left, and Eve is a stranger. */
function setUp() {
  const rowOf = (person: typeof ann, row: Partial<GroupMember>) =>
    ({ memberRef: person?.signer.did, role: 'member', status: 'active', ...row }) as GroupMember;
  const own = rowOf(dan, {});
  const others = [rowOf(ann, { role: 'owner' }), rowOf(ben, {}), rowOf(cat, { status: 'left' })];
  const texts: string[] = [];
  const messages: Partial<ChatMessage>[] = [];
  const mutes = { all: 0 };
  const getMyGroup = vi.fn((): object | undefined => ({ role: 'member' }));
  const markGroupSentRead = vi.fn();
  const recoverMissingGroupKey = vi.fn(async () => {});
  const getPeerAccountIk = vi.fn(async (body: string) => {
    const person = [ann, ben, cat, dan, eve].find((each) => each?.signer.did.endsWith(body));
    return person?.accountKey ?? '';
  });
  const session = { did: READER, deviceId: 'd4'.repeat(16) };
  const intake = createNormalIntake({
    account: { session: () => session, sameAccount: () => true },
    chats: {
      appendIncomingGroupMessage(_groupId: string, message: ChatMessage) {
        texts.push(message.text);
        messages.push(message);
      },
      conversationIdForGroup: (groupId: string) => groupId,
      getConversation: () => ({ messages }),
      markGroupSentRead,
    },
    chatStore: { notifyMeetingEnded() {} },
    groupStore: {
      getMyGroup,
      getGroupMembers: () => [own, ...others],
      getMuteAllUntil: () => mutes.all,
    },
    keys: { recoverMissingGroupKey },
    normalGroups: { refreshGroupState: async () => ({ verdict: 'member' }) },
    lookUpNameForOthers: async () => 'Dan',
    followNews: async () => {},
  } as never);
  const proven = new Set<string>();
  const deps = {
    getPeerAccountIk,
    proveAccountIk: (body: string) => proven.add(body),
    isAccountIkProven: (body: string) => proven.has(body),
    doubtAccountIk: () => true,
  };
  const to = { session, deps } as never;
  const reader = intake.readerOf(GROUP, to);

  const topic = aTopic();
  let seq = 0;
  const sendingOf = (person: typeof ann) => {
    seq += 1;
    if (!person) throw new Error('nobody');
    return {
      ...{ transport: topic.transport, signer: person.signer, groupId: GROUP, ...stampOf(seq) },
    };
  };
  return {
    ...{
      texts,
      messages,
      own,
      mutes,
      getMyGroup,
      getPeerAccountIk,
      markGroupSentRead,
      recoverMissingGroupKey,
      reader,
    },
    async write(person: typeof ann, text: string): Promise<Message> {
      await publishGroupMessage(sendingOf(person), text);
      return topic.last();
    },
    async read(person: typeof ann): Promise<Message> {
      const marks = [{ deviceHex: 'dd'.repeat(16), seq: 5 }];
      await publishGroupReadReceipt(sendingOf(person), 0, marks);
      return topic.last();
    },
    hear: (message: Message) => intake.takeLive(GROUP, message, to),
  };
}

test('only members are heard live, and former ones only through the store', async () => {
  const { texts, write, hear, reader } = setUp();
  expect(await hear(await write(ben, 'from Ben'))).toBe('taken');
  for (const person of [cat, eve]) expect(await hear(await write(person, 'psst'))).toBe('ask');
  expect(texts).toEqual(['from Ben']);

  expect(await reader.process(await write(cat, 'before I left'))).toBe('done');
  const doubt = { sender: 'ee'.repeat(16), word: NO_MEMBER };
  expect(await reader.process(await write(eve, 'psst'))).toEqual({ doubt });
  expect(await reader.isStillSaid(doubt)).toBe(true);
  expect(texts).toEqual(['from Ben', 'before I left']);
});

test('nobody else uses up the names of the texts that this phone will write', async () => {
  const { messages, write, hear, reader } = setUp();
  const claimed = {
    ...ben,
    signer: { ...ben?.signer, deviceIdHex: 'd4'.repeat(16) },
  } as typeof ben;
  await hear(await write(claimed, 'I am Dan'));
  await reader.process(await write(dan, 'from my phone'));
  const names = messages.map(({ id, text }) => [text, !!id && canonicalIdOf(id) === id]);
  expect(names).toEqual([
    ['I am Dan', false],
    ['from my phone', true],
  ]);
});

test('whoever was removed still reads what was said before, though nobody names newcomers', async () => {
  const { texts, write, reader } = setUp();
  vi.mocked(listMembers).mockRejectedValueOnce(new CodedError('ERR_NOT_MEMBER'));
  for (const person of [eve, ben]) await reader.process(await write(person, 'see you'));
  expect(texts).toEqual(['see you', 'see you']);
});

test('a message on its way does not bring back a group that was left', async () => {
  const { texts, getMyGroup, getPeerAccountIk, write, hear } = setUp();
  getPeerAccountIk.mockImplementationOnce(async () => {
    getMyGroup.mockReturnValue(undefined);
    return ben?.accountKey ?? '';
  });
  await hear(await write(ben, 'hi'));
  expect(texts).toEqual([]);
});

test("today's mute says nothing about older texts", async () => {
  const { texts, own, mutes, write, hear, reader } = setUp();
  mutes.all = Date.now() + 60_000;
  // The owner has muted all members, so the store is asked whether it has accepted these texts. Dan
  // is the user who reads here, writing on another device.
  for (const person of [ben, dan]) expect(await hear(await write(person, 'now'))).toBe('ask');
  await hear(await write(ann, 'I own it'));
  mutes.all = 0;
  own.muteUntil = Date.now() + 60_000;
  expect(await hear(await write(dan, 'still muted'))).toBe('ask');
  await reader.process(await write(ben, 'yesterday'));
  expect(texts).toEqual(['I own it', 'yesterday']);
});

test('a text waits while its sender can not be looked up, but no stranger does', async () => {
  const { texts, getPeerAccountIk, write, reader } = setUp();
  const [fromBen, fromEve] = [await write(ben, 'hi'), await write(eve, 'psst')];
  getPeerAccountIk.mockRejectedValue(new Error('offline'));
  await expect(reader.process(fromBen)).rejects.toThrow('offline');
  expect(await reader.process(fromEve)).toHaveProperty('doubt');

  vi.mocked(listMembers).mockRejectedValueOnce(new Error('offline'));
  reader.newPage();
  await expect(reader.process(fromEve)).rejects.toThrow('offline');
  getPeerAccountIk.mockResolvedValue(ben?.accountKey ?? '');
  await reader.process(fromBen);
  expect(texts).toEqual(['hi']);
});

test('an account key that does not fit is doubted until one of its messages has been opened', async () => {
  const { texts, write, read, hear, messages, reader, getPeerAccountIk } = setUp();
  messages.push({ fromMe: true, sentDev: 'dd'.repeat(16), status: 'sent' });
  const [text, receipt] = [await write(ben, 'from Ben'), await read(ben)];
  const word = eve?.accountKey ?? '';
  const doubt = { sender: 'b2'.repeat(16), word };
  for (const message of [text, receipt]) {
    getPeerAccountIk.mockResolvedValueOnce(word);
    expect(await reader.process(message)).toEqual({ doubt });
  }
  getPeerAccountIk.mockResolvedValueOnce(word);
  expect(await hear(text)).toBe('ask');
  expect(await reader.isStillSaid(doubt)).toBe(false);

  await reader.process(text);
  expect(texts).toEqual(['from Ben']);
  getPeerAccountIk.mockResolvedValueOnce(word);
  expect(await reader.process(text)).toBe('done');
});

test('the app speaks through the owner, and of a meeting through its host', async () => {
  const { messages, write, reader } = setUp();
  const line = frameGroupSystem('群主移除了 Ben');
  for (const person of [ben, ann]) await reader.process(await write(person, line));
  expect(messages).toMatchObject([{ text: '群主移除了 Ben', system: true }]);

  await reader.process(await write(ann, frameGroupSystem('Your identity expires today')));
  const owner = { senderDid: ann?.signer.did, text: 'Your identity expires today' };
  expect(messages[1]).toMatchObject(owner);
  expect(messages[1]).not.toHaveProperty('system');

  const hostDid = ben?.signer.did ?? NOBODY;
  const details = { durationSec: 5, participants: 2, mediaType: 'audio' } as const;
  const record = frameMeetingRecord({ kind: 'ended', hostDid, ...details });
  for (const person of [ann, ben]) await reader.process(await write(person, record));
  expect(messages).toHaveLength(3);
});

test('a line that says nothing new is left out', async () => {
  const { texts, messages, write, hear } = setUp();
  const tablet = ann && { ...ann, signer: { ...ann.signer, deviceIdHex: 'f0'.repeat(16) } };
  for (const phone of [ann, tablet, ann]) {
    await hear(await write(phone, frameGroupSystem('群主更新了群头像')));
  }
  expect(texts).toHaveLength(2);

  messages.push({ ...messages.at(-1), text: '你加入了群聊' });
  for (const line of [
    'Dan 加入了群组',
    'Dan joined the group via an invite link',
    'Fay 加入了群组',
  ]) {
    await hear(await write(ann, frameGroupSystem(line)));
  }
  expect(texts.slice(2)).toEqual(['Fay 加入了群组']);
});

test('a receipt counts when its sender has signed it, and it is about an own message', async () => {
  const { messages, getPeerAccountIk, markGroupSentRead, read, hear, reader } = setUp();
  const receipt = await read(ben);
  const device = 'dd'.repeat(16);
  messages.push({ fromMe: false, sentDev: device }, { fromMe: true, sentDev: 'd0'.repeat(16) });
  await reader.prepare([receipt]);
  await reader.process(receipt);
  expect(getPeerAccountIk).not.toHaveBeenCalled();

  messages.push({ fromMe: true, sentDev: device, status: 'sent' });
  const forged = {
    ...receipt,
    ackMarks: [{ senderDeviceId: new Uint8Array(16).fill(0xdd), watermarkSeq: 9 }],
  };
  await hear(forged);
  await hear(await read(eve));
  expect(markGroupSentRead).not.toHaveBeenCalled();
  await hear(receipt);
  const marks = [{ deviceHex: device, seq: 5 }];
  expect(markGroupSentRead.mock.calls).toEqual([[GROUP, marks]]);
});

test('a text waits for its key if there can be one', async () => {
  const { recoverMissingGroupKey, write, reader } = setUp();
  expect(await reader.process(await write(ben, 'epoch 3'))).toEqual({ held: 3 });
  const doubt = { sender: 'b2'.repeat(16), word: { epoch: 4 } };
  expect(await reader.process(await write(ben, 'epoch 4'))).toEqual({ doubt });
  expect(await reader.isStillSaid(doubt)).toBe(true);
  expect(recoverMissingGroupKey.mock.calls).toEqual([[GROUP, 3]]);
  vi.mocked(getGroup).mockRejectedValueOnce(new Error('offline'));
  await expect(reader.process(await write(ben, 'epoch 5'))).rejects.toThrow('offline');
  // The store may hide that somebody was removed. But the owner has signed this message, so the
  // epoch that it names is true.
  expect([await reader.process(await write(ann, 'epoch 6')), knownEpoch(GROUP)]).toEqual([
    { held: 6 },
    6,
  ]);
  expect(await reader.isStillSaid(doubt)).toBe(false);
});

test('a text from before this user joined never gets a key, unless the store lied about when', async () => {
  const { getMyGroup, write, reader } = setUp();
  const own = { memberRef: READER, status: 'active', source: 'invite-v2', joinedEpoch: 3 };
  vi.mocked(cachedGroupMembers).mockReturnValue([own] as never);
  const text = await write(ben, 'epoch 2');
  const doubt = { sender: 'b2'.repeat(16), word: { epoch: 2 } };
  expect(await reader.process(text)).toEqual({ doubt });
  expect(await reader.isStillSaid(doubt)).toBe(true);
  getMyGroup.mockReturnValue({ role: 'member', joinedAt: Date.now() + 60_000 });
  expect(await reader.process(text)).toBe('done');

  vi.mocked(cachedGroupMembers).mockReturnValue([{ ...own, joinedEpoch: 2 }] as never);
  expect(await reader.isStillSaid(doubt)).toBe(false);
  expect(await reader.process(text)).toEqual({ held: 2 });
  vi.mocked(cachedGroupMembers).mockReturnValue([]);
});

test('a text by somebody muted is left out, and comes if the store lied about the mute', async () => {
  const { hlc } = stampOf(1);
  vi.useFakeTimers({ toFake: ['Date'], now: hlc.l - 60_000 });
  const { texts, mutes, write, reader } = setUp();
  mutes.all = hlc.l + 3_600_000;
  await noteMuteAll(READER, GROUP, mutes.all);
  vi.setSystemTime(hlc.l);
  const text = await write(ben, 'psst');
  const doubt = { sender: 'b2'.repeat(16), word: { mutedAt: hlc.l } };
  expect(await reader.process(text)).toEqual({ doubt });
  // The mute is over now, but wasn't when Ben wrote his text. So the text stays out of the chat.
  vi.setSystemTime(mutes.all + 1);
  expect(await reader.isStillSaid(doubt)).toBe(true);
  expect(texts).toEqual([]);

  mutes.all = 0;
  expect(await reader.isStillSaid(doubt)).toBe(false);
  expect(await reader.process(text)).toBe('done');
  expect(texts).toEqual(['psst']);
  vi.useRealTimers();
});

test('a text that no key decrypts is read again only when there is news of its key', async () => {
  const { reader } = setUp();
  const looks = async () => [await reader.revisit([3]), await reader.revisit([3])];
  expect(await looks()).toEqual([false, false]);
  await putGivenKey(READER, GROUP, { epoch: 3, key: KEY }, 'ben');
  expect(await looks()).toEqual([true, false]);
  await putOwnersKey(READER, GROUP, 3, KEY);
  expect(await looks()).toEqual([true, false]);
});
