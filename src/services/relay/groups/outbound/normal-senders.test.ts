import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { reasonOf } from '@/services/chat/messages/text-delivery';
import { isAwaitingGroupKey } from '@/services/chat/outbox-policy';
import { aTopic } from '@/services/groups/wire/group-wire-fixture';
import { decodeGroupBundle } from '@/services/wire/relay-codec';
import { type KeyPhone, startKeyPhones } from '../../../../../localnet/key-phones';
import { type LocalNetwork, startLocalNetwork } from '../../../../../localnet/network';

let network: LocalNetwork;
const { passTime, signIn } = startKeyPhones();

beforeAll(async () => {
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  network = await startLocalNetwork();
});
afterAll(() => network.stop());

test('whoever was just let in can read what the app says', async () => {
  const ben = await signIn(network.config, 'ben');
  const ann = await signIn(network.config, 'ann');
  // The imported functions act for the phone that signed in last, which is Ann's.
  const { createNormalSenders } = await import('./normal-senders');
  const { transport, last } = aTopic();
  const { sendGroup } = createNormalSenders({
    account: { session: () => ann.session, sameAccount: () => true, transport: () => transport },
    groupStore: ann.groupStore,
    epochs: { doubt: () => vi.fn() },
  } as never);

  const group = { ownerDid: ann.did, memberDids: [], name: 'Walks' };
  const { groupId } = await ann.normalGroups.createGroup(group);
  const { added } = await ann.normalGroups.addGroupMembers(groupId, [ben.did]);
  await sendGroup(groupId, 'The group has a new name');
  expect(decodeGroupBundle(last().messageContent).keyEpoch).toBe(added[0]?.epoch);
});

/** Lets a phone react to a message of a group. It has to be the one that signed in last. */
async function startReacting({ session, groupStore }: KeyPhone) {
  const { createEpochCatchUp } = await import('./epoch-catch-up');
  const { createNormalSenders } = await import('./normal-senders');
  const { transport, messages } = aTopic();
  const account = { session: () => session, sameAccount: () => true, transport: () => transport };
  const epochs = createEpochCatchUp(account);
  const { sendGroupReactionWire } = createNormalSenders({
    ...{ account, epochs, groupStore },
    ...{ askForKey() {}, recoverReplacedKey() {} },
  } as never);
  const react = (groupId: string) =>
    sendGroupReactionWire(groupId, rowId(`${'ab'.repeat(16)}:1`), '👍', 'add');
  return { messages, react };
}

test('who comes, goes and comes again silences no group, though somebody was once removed', async () => {
  const [cat, dan] = [await signIn(network.config, 'cat'), await signIn(network.config, 'dan')];
  const eve = await signIn(network.config, 'eve');
  const fay = await signIn(network.config, 'fay');
  const { react, messages } = await startReacting(fay);

  const memberDids = [dan.did, eve.did, fay.did];
  const group = { ownerDid: cat.did, memberDids, name: 'Walks' };
  const { groupId } = await cat.normalGroups.createGroup(group);
  await cat.flows.distributeGroupKey(groupId, memberDids);
  const remove = async ({ did }: typeof dan) =>
    [groupId, await cat.normalGroups.removeGroupMember(groupId, did), did] as const;
  await cat.flows.rotateGroupKeyAfterKick(...(await remove(dan)));
  // Fay opens the chat twice, because her phone only learns at the second time that Dan was removed
  // long ago.
  for (const _ of ['first', 'second']) {
    await fay.normalGroups.refreshGroupState(groupId, fay.did);
  }

  const ver = await cat.normalGroups.ensureInvite(groupId, cat.did);
  for (const _ of ['first', 'second']) {
    await eve.normalGroups.leaveGroup(groupId, eve.did);
    await eve.normalGroups.joinGroupByInvite(groupId, ver);
  }
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const attempt = react(groupId);
  await vi.waitFor(async () => {
    await passTime(1000);
    expect(messages()).toHaveLength(1);
  });
  await attempt;
  vi.useRealTimers();
});

test('a new phone does not write with a key that a removed member has, although it had none at first', async () => {
  const [gil, hal] = [await signIn(network.config, 'gil'), await signIn(network.config, 'hal')];
  const ida = await signIn(network.config, 'ida');
  const { react, messages } = await startReacting(ida);

  const group = { ownerDid: gil.did, memberDids: [hal.did, ida.did], name: 'Walks' };
  const { groupId } = await gil.normalGroups.createGroup(group);
  await gil.normalGroups.removeGroupMember(groupId, hal.did);
  const waits = () =>
    react(groupId).then(
      () => false,
      (error) => isAwaitingGroupKey(reasonOf(error)),
    );
  expect(await waits()).toBe(true);

  await ida.putKey(groupId, 0, new Uint8Array(32));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const late = waits();
  for (let seconds = 0; seconds < 20; seconds += 1) await passTime(1000);
  vi.useRealTimers();
  expect([await late, messages()]).toEqual([true, []]);
});
