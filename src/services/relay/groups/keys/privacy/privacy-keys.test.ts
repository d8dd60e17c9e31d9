import { hexToBytes } from '@noble/hashes/utils.js';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { bodyOf } from '@/lib/did';
import { encodeKeyDistFrame, encodeKeyReqFrame } from '@/services/groups/keys/group-key-frames';
import { publishKeyUpdate } from '@/services/groups/wire/privacy-group-transport';
import { hexToB64 } from '@/services/store/bytes';
import { decodeKeyUpdate, decodeMessage, type Message } from '@/services/wire/relay-codec';
import { type KeyPhone, startKeyPhones } from '../../../../../../localnet/key-phones';
import { type LocalNetwork, startLocalNetwork } from '../../../../../../localnet/network';

let network: LocalNetwork;
const { failing, passTime, signIn } = startKeyPhones();
let ann: KeyPhone;
let ben: KeyPhone;
let cat: KeyPhone;

beforeAll(async () => {
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  vi.spyOn(Math, 'random').mockReturnValue(0);
  network = await startLocalNetwork();
  ann = await signIn(network.config, 'ann');
  ben = await signIn(network.config, 'ben');
  cat = await signIn(network.config, 'cat');
});
afterAll(() => network.stop());
beforeEach(() => {
  failing.clear();
  for (const phone of [ann, ben, cat]) phone.isOnline = true;
});

/** A group that Ann owns. The others have joined, and have the keys that they asked for. */
async function aGroup(...members: KeyPhone[]): Promise<string> {
  const { groupId } = await ann.privacyGroups.createPrivacyGroup(ann.did, 'Masks');
  for (const member of members) await join(member, groupId);
  return groupId;
}

async function join(member: KeyPhone, groupId: string): Promise<void> {
  await member.privacyGroups.joinPrivacyByInvite(member.did, await ann.inviteTo(groupId));
  await member.flows.onPrivacyGroupJoined(groupId);
  await vi.waitFor(async () => expect(await member.keysOf(groupId)).not.toEqual([]));
}

const remove = async (member: KeyPhone, groupId: string): Promise<void> =>
  ann.flows.kickAndRotatePrivacyGroup(groupId, (await member.identityIn(groupId)).signPub);

test('newcomers get the key of their epoch from whoever is there', async () => {
  const groupId = await aGroup(ben);
  expect(await ben.keysOf(groupId)).toEqual([2]);
  ann.isOnline = false;
  await join(cat, groupId);
  expect(await cat.keysOf(groupId)).toEqual([3]);

  ann.isOnline = true;
  await ann.flows.keepPrivacyKeys(groupId);
  expect(await ann.keyOf(groupId, 3)).toEqual(await cat.keyOf(groupId, 3));
});

test('a newcomer who finds nobody asks again', async () => {
  const groupId = await aGroup(ben);
  ann.isOnline = false;
  ben.isOnline = false;
  await cat.privacyGroups.joinPrivacyByInvite(cat.did, await ann.inviteTo(groupId));
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'], shouldAdvanceTime: true });
  await cat.flows.onPrivacyGroupJoined(groupId);
  ben.isOnline = true;
  await vi.advanceTimersByTimeAsync(31_000);
  await vi.waitFor(async () => expect(await cat.keysOf(groupId)).toEqual([3]));
  vi.useRealTimers();
});

test('who lacks a key again soon after an answer gets another one', async () => {
  const groupId = await aGroup(ben, cat);
  ann.isOnline = false;
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] });
  for (const seconds of [10, 20]) {
    await cat.clearKeys(groupId);
    await cat.flows.onPrivacyGroupJoined(groupId);
    for (let passed = 0; passed < seconds; passed += 1) await passTime(1000);
    expect(await cat.keysOf(groupId)).toEqual([3]);
  }
  vi.useRealTimers();
});

test('a key is asked for again if the one that has come does not open all texts', async () => {
  const groupId = await aGroup(ben);
  await ben.clearKeys(groupId);
  ann.isOnline = false;
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] });
  const noteUnread = () => ben.flows.noteMissingPrivacyKey(groupId, 2);
  await noteUnread();
  await noteUnread();
  await ben.stepTo(groupId, 2, new Uint8Array(32));
  await noteUnread();
  ann.isOnline = true;
  for (let seconds = 0; seconds < 30; seconds += 1) await passTime(1000);
  vi.useRealTimers();
  expect(await ben.keyOf(groupId, 2)).toEqual(await ann.keyOf(groupId, 2));
});

test('who has asked while nobody was there gets the key once the owner is back', async () => {
  const groupId = await aGroup(ben);
  ann.isOnline = false;
  ben.isOnline = false;
  await cat.privacyGroups.joinPrivacyByInvite(cat.did, await ann.inviteTo(groupId));
  // Nobody was online when Cat asked for the new group key. The owner now derives and sends it, but
  // Cat is offline, so her request still needs an answer.
  cat.isOnline = false;
  ann.isOnline = true;
  await ann.flows.keepPrivacyKeys(groupId);
  expect(await ann.keysOf(groupId)).toEqual([1, 2, 3]);

  cat.isOnline = true;
  const { signPub } = await cat.identityIn(groupId);
  const hourAgo = { timestamp: Date.now() - 3_600_000 } as Message;
  const readQuestion = () =>
    ann.flows.answerPrivacyKeyReq(hourAgo, { gid: groupId, signPubHex: signPub }, false);
  const heard = vi.spyOn(cat, 'hear');
  readQuestion();
  await ann.flows.keepPrivacyKeys(groupId);
  expect(await cat.keysOf(groupId)).toEqual([3]);

  // Ann's phone reads Cat's request and its own answers again, as after a restart. It must not
  // answer a second time.
  const answers = heard.mock.calls.map(([message]) => decodeKeyUpdate(message.messageContent));
  readQuestion();
  for (const answer of answers) ann.flows.noteStoredKeyUpdate(groupId, answer, 'phone');
  await ann.flows.keepPrivacyKeys(groupId);
  expect(heard).toHaveBeenCalledTimes(answers.length);
  heard.mockRestore();
});

test('a member who is asked for keys by name does not tell the store that they belong to the group', async () => {
  const groupId = await aGroup(ben);
  const asked = vi.fn();
  // The store helps Cat, who isn't a member: it claims that this is a normal group and that she
  // owns it.
  const lie = { found: true, group: { ownerDid: hexToB64(bodyOf(cat.did)), keyEpoch: '3' } };
  const paths = ['/v1/groups/members/get', '/v1/groups/members/check'];
  const ends = [
    network.lie('/v1/groups/get', () => lie),
    ...paths.map((path) => network.watch(path, asked)),
  ];
  const stranger = hexToBytes(bodyOf(cat.did));
  for (const { flows } of [ann, ben]) {
    await flows.onGroupKeyReq(stranger, encodeKeyReqFrame(groupId));
    const key = { groupId, keyEpoch: 3, key: new Uint8Array(32) };
    await flows.ingestGroupKey(stranger, encodeKeyDistFrame(key));
  }
  for (const end of ends) end();
  expect(asked).not.toHaveBeenCalled();
  expect(await ben.keysOf(groupId)).toEqual([2]);
});

test('a removal gives everybody else a new key', async () => {
  const groupId = await aGroup(ben, cat);
  await remove(cat, groupId);
  expect([await ben.keysOf(groupId), await cat.keysOf(groupId)]).toEqual([[2, 4], [3]]);
  expect(await ben.keyOf(groupId, 4)).toEqual(await ann.keyOf(groupId, 4));
  await expect(remove(ann, groupId)).rejects.toThrow();
  await expect(
    ben.flows.kickAndRotatePrivacyGroup(groupId, (await ann.identityIn(groupId)).signPub),
  ).rejects.toThrow('仅群主可移出隐私群成员');
});

test.each([
  {
    fault: 'the answer of the store is lost',
    path: '/privacy-groups/members/update',
    code: 'ERR_INTERNAL',
  },
  { fault: 'the relay is out of reach', isOnline: false, code: 'ERR_GROUP_KEY_OWED' },
])('a removal comes to its end later when $fault', async ({ path, isOnline = true, code }) => {
  const groupId = await aGroup(ben, cat);
  if (path) failing.set(path, 'after');
  ann.isOnline = isOnline;
  await expect(remove(cat, groupId)).rejects.toMatchObject({ code });
  expect(await ben.keysOf(groupId)).toEqual([2]);

  failing.clear();
  ann.isOnline = true;
  await ann.flows.keepPrivacyKeys(groupId);
  const [newest = 0] = (await ben.keysOf(groupId)).slice(-1);
  expect(newest).toBeGreaterThan(3);
  expect(await ben.keyOf(groupId, newest)).toEqual(await ann.keyOf(groupId, newest));
  expect(await cat.keysOf(groupId)).toEqual([3]);
});

test('a key that comes while the store is asked about it is missed no more', async () => {
  const groupId = await aGroup(ben, cat);
  ben.isOnline = false;
  await remove(cat, groupId);
  const noted = ben.flows.noteMissingPrivacyKey(groupId, 4);
  await ben.putKey(groupId, 4, new Uint8Array(32));
  await noted;
  expect(ben.groupStore.isGroupRecovering(groupId)).toBe(false);
});

/** A group message in which `sealer` sends an invented key to `to`. */
async function sealed(sealer: KeyPhone, to: KeyPhone, groupId: string, epoch: number, byte = 9) {
  const publish = vi.fn(async (_topic: string, _payload: Uint8Array) => {});
  const stamp = { seq: 1, hlc: { l: 1, c: 0 }, timestamp: 1 };
  const identity = await sealer.identityIn(groupId);
  const key = { keyEpoch: epoch, key: new Uint8Array(32).fill(byte) };
  const { box } = await to.identityIn(groupId);
  await publishKeyUpdate({ transport: { publish }, identity, groupId, ...stamp }, key, [
    box.publicKey,
  ]);
  return decodeMessage(publish.mock.lastCall?.[1] ?? new Uint8Array());
}

test('a key counts only from members, and for epochs that have begun', async () => {
  const groupId = await aGroup(ben, cat);
  const early = await sealed(cat, ben, groupId, 4);
  await ben.flows.claimPrivacyKeyUpdate(early, true);
  expect(await ben.keysOf(groupId)).toEqual([2]);

  const { signPub } = await cat.identityIn(groupId);
  ben.isOnline = false;
  await ann.flows.kickAndRotatePrivacyGroup(groupId, signPub);
  failing.set('/privacy-groups/roster', 'before');
  expect(await ben.flows.claimPrivacyKeyUpdate(early, false)).toBe('wait');
  failing.clear();
  expect(await ben.flows.claimPrivacyKeyUpdate(early, false)).toBeUndefined();
  expect(await ben.keysOf(groupId)).toEqual([2]);
});

test('a false key of a member gives way to that of the owner', async () => {
  const groupId = await aGroup(ben, cat);
  const hear = async (from: KeyPhone, byte: number) => {
    await cat.flows.claimPrivacyKeyUpdate(await sealed(from, cat, groupId, 4, byte), false);
    return (await cat.keyOf(groupId, 4))?.[0];
  };
  await join(await signIn(network.config, 'dan'), groupId);
  // While Cat has an older key, she derives this one, and no member can give her another.
  expect(await hear(ben, 1)).toBe((await ann.keyOf(groupId, 4))?.[0]);
  await cat.clearKeys(groupId);
  expect([await hear(ben, 1), await hear(ann, 2), await hear(ben, 3)]).toEqual([1, 2, 2]);
});

test('whoever joins gets a new key if only a member has named the present one to the owner', async () => {
  const groupId = await aGroup(ben);
  // Ann has a new phone, and Ben gives it a false key.
  await ann.clearKeys(groupId);
  await ann.flows.claimPrivacyKeyUpdate(await sealed(ben, ann, groupId, 2), true);
  await ann.flows.keepPrivacyKeys(groupId);
  expect(await ann.keysOf(groupId)).toEqual([2]);
  ben.isOnline = false;
  await join(cat, groupId);
  expect([await ann.keysOf(groupId), await cat.keysOf(groupId)]).toEqual([[2, 4], [4]]);
});

/** Cat asks Ann for keys. `act` runs while the list of members is on its way to Ann's phone. */
async function askAnn(groupId: string, act: () => Promise<unknown>): Promise<void> {
  const { fetch } = globalThis;
  const slowly = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    const answer = await fetch(...request);
    if (`${request[0]}`.endsWith('/privacy-groups/roster')) {
      slowly.mockRestore();
      await act();
    }
    return answer;
  });
  const { signPub } = await cat.identityIn(groupId);
  const question = { timestamp: Date.now() } as Message;
  ann.flows.answerPrivacyKeyReq(question, { gid: groupId, signPubHex: signPub }, true);
}

test('an owner whom a member forestalls in giving a key draws no new one', async () => {
  const groupId = await aGroup(ben);
  ann.isOnline = false;
  await join(cat, groupId);
  ann.isOnline = true;
  const given = await sealed(ben, ann, groupId, 3);
  await askAnn(groupId, () => ann.flows.claimPrivacyKeyUpdate(given, true));
  await vi.waitFor(async () => expect(await ann.keysOf(groupId)).toEqual([1, 2, 3]));
  expect(await cat.keyOf(groupId, 3)).toEqual(await ann.keyOf(groupId, 3));
});

test('whoever is removed while the owner answers them does not get the new key', async () => {
  const groupId = await aGroup(ben);
  ann.isOnline = false;
  await join(cat, groupId);
  ann.isOnline = true;
  await ann.flows.keepPrivacyKeys(groupId);
  await askAnn(groupId, async () => {
    // The new key is made, but can't be sent yet.
    failing.set('/privacy-groups/roster', 'before');
    await expect(remove(cat, groupId)).rejects.toMatchObject({ code: 'ERR_GROUP_KEY_OWED' });
    failing.clear();
  });
  // Ben gets it once Ann's phone looks for what it still has to send.
  await vi.waitFor(async () => {
    expect(await ann.keysOf(groupId)).toContain(4);
    await ann.flows.keepPrivacyKeys(groupId);
    expect(await ben.keysOf(groupId)).toContain(4);
  });
  expect(await cat.keysOf(groupId)).toEqual([3]);
});

test('a missing key tells who was removed, and what is junk', async () => {
  const groupId = await aGroup(ben, cat);
  const note = (epoch: number) => ben.flows.noteMissingPrivacyKey(groupId, epoch);
  const isHeldUp = () => ben.groupStore.isGroupRecovering(groupId);
  expect([await note(99), isHeldUp()]).toEqual([false, false]);
  expect([await note(3), isHeldUp()]).toEqual([true, true]);

  ben.isOnline = false;
  await remove(ben, groupId);
  failing.set('/members/check', 'before');
  expect(await note(4)).toBe(true);
  await ben.flows.reconcilePrivacyMembership();
  expect(await ben.keysOf(groupId)).toEqual([2]);

  failing.clear();
  await ben.flows.reconcilePrivacyMembership();
  expect(ben.groupStore.getMyGroup(groupId)).toBeUndefined();
  // Only the store says that Ben was removed, and it may be wrong, so his keys stay.
  expect([await ben.keysOf(groupId), ben.names.has(groupId)]).toEqual([[2], true]);
});

test('an owner without the key draws a new one once nobody has answered for a while', async () => {
  const groupId = await aGroup(ben);
  await ann.clearKeys(groupId);
  vi.useFakeTimers({ toFake: ['Date'] });
  // The app does this for all groups each time it has connected to the relay.
  await ann.flows.recoverMissingGroupKey(groupId);
  await ann.flows.keepPrivacyKeys(groupId);
  vi.setSystemTime(Date.now() + 29_000);
  await ann.flows.keepPrivacyKeys(groupId);
  expect(await ann.keysOf(groupId)).toEqual([]);
  vi.setSystemTime(Date.now() + 21_000);
  await ann.flows.keepPrivacyKeys(groupId);
  vi.useRealTimers();
  expect(await ann.keysOf(groupId)).toEqual([3]);
  expect(await ben.keyOf(groupId, 3)).toEqual(await ann.keyOf(groupId, 3));
  // Ben still answers the request, because earlier texts need the former key.
  await vi.waitFor(async () => expect(await ann.keysOf(groupId)).toEqual([2, 3]));
});
