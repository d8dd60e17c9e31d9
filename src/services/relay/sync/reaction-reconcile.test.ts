import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { onWakuPayloadAsync } from '@/services/relay/waku-payload';
import { bytesToB64 } from '@/services/store/bytes';
import { playStores, refuse } from '@/services/store/servers-fixture';
import { createReactionReconcile } from './reaction-reconcile';

vi.mock('@/services/relay/waku-payload');

const BEN = { peerDid: canonicalDid('b'.repeat(32)) };
const DEVICE = 'd'.repeat(32);
const idOf = (seq: number) => rowId(`${DEVICE}:${seq}`);
const OPEN = { cancelled: false };

beforeEach(() => {
  vi.mocked(onWakuPayloadAsync).mockReset().mockResolvedValue([]);
  vi.spyOn(console, 'log').mockReturnValue();
});

function setUp(answer: () => object = () => ({})) {
  const { session, asked } = playStores(answer);
  const ports = {
    session: () => session,
    deps: () => ({}) as never,
    sameAccount: () => true,
    journalFor: () => async () => {},
    openSettlement: () => async () => {},
    beginMergeBatch: () => {},
    endMergeBatch: () => {},
    mergeGuarded: async () => true,
    mergeGroupReaction: vi.fn(async () => {}),
  };
  /** The sequence numbers of the messages whose reactions were fetched. */
  const seqs = () =>
    asked.map(({ body }) => Buffer.from(`${body.targetMsgId}`, 'base64').readUIntBE(18, 6));
  const neighbours = { account: ports, chats: ports, groups: ports, journal: ports };
  return { ...ports, ...createReactionReconcile(neighbours), asked, seqs };
}

test('asks for the newest messages that have gone out, and not again so soon', async () => {
  const { reconcileReactions, seqs } = setUp();
  const ids = Array.from({ length: 100 }, (_, index) => idOf(index + 1));
  await reconcileReactions(BEN, ids, OPEN);
  expect(seqs()).toEqual(Array.from({ length: 40 }, (_, index) => index + 61));
  await reconcileReactions(BEN, [...ids, rowId('m1x2-3'), idOf(0), rowId('call:7')], OPEN);
  expect(seqs()).toHaveLength(40);
});

test('what failed is asked for at the next opening, and an opening may end early', async () => {
  let isDown = true;
  const { reconcileReactions, seqs } = setUp(() => (isDown ? refuse(400, 'ERR_BAD') : {}));
  await reconcileReactions(BEN, [idOf(1)], OPEN);
  isDown = false;
  await reconcileReactions(BEN, [idOf(1)], { cancelled: true });
  await reconcileReactions(BEN, [idOf(1)], OPEN);
  expect(seqs()).toEqual([1, 1]);
});

test('an answer without a list of reactions counts as none', async () => {
  const answers = [{ reactions: 7 }, { reactions: {} }, { reactions: null }];
  const { reconcileReactions, seqs } = setUp(() => answers.pop() ?? {});
  await reconcileReactions(BEN, [idOf(1), idOf(2), idOf(3)], OPEN);
  expect(seqs()).toEqual([1, 2, 3]);
  expect(onWakuPayloadAsync).not.toHaveBeenCalled();
});

test('reactions are taken in like messages; those of groups by the groups', async () => {
  const reaction = {
    sender: bytesToB64(new Uint8Array(16).fill(0xbb)),
    messageId: { senderDeviceId: '3Q==', senderSeq: '3' },
  };
  const { reconcileReactions, mergeGroupReaction, asked } = setUp(() => ({
    reactions: [reaction],
  }));
  await reconcileReactions(BEN, [idOf(1)], OPEN);
  expect(onWakuPayloadAsync).toHaveBeenCalledOnce();

  const group = { privacyGroupId: '7'.repeat(32) };
  await reconcileReactions(group, [rowId(`${DEVICE}${'e'.repeat(32)}:7`)], OPEN);
  expect(mergeGroupReaction).toHaveBeenCalledWith(group, reaction);
  expect(asked.map(({ body }) => body.scope)).toEqual(['s', 'g']);
  expect(onWakuPayloadAsync).toHaveBeenCalledOnce();
});
