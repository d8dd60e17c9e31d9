import { hexToBytes } from '@noble/hashes/utils.js';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { bodyOf, canonicalDid, type Did } from '@/lib/did';
import { encodeKeyDistFrame } from '@/services/groups/keys/group-key-frames';
import { type KeyPhone, startKeyPhones } from '../../../../../../localnet/key-phones';
import { type LocalNetwork, startLocalNetwork } from '../../../../../../localnet/network';

let network: LocalNetwork;
const { failing, passTime, signIn } = startKeyPhones();
let ann: KeyPhone;
let ben: KeyPhone;
let cat: KeyPhone;

beforeAll(async () => {
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  network = await startLocalNetwork();
  ann = await signIn(network.config, 'ann');
  ben = await signIn(network.config, 'ben');
  cat = await signIn(network.config, 'cat');
});
afterAll(() => network.stop());
beforeEach(() => {
  failing.clear();
  for (const phone of [ann, ben, cat]) phone.isOnline = true;
  vi.useRealTimers();
});

/** A group that Ann owns. */
async function aGroup(...members: KeyPhone[]): Promise<string> {
  const memberDids = members.map(({ did }) => did);
  const group = { ownerDid: ann.did, memberDids, name: 'Walks' };
  const { groupId } = await ann.normalGroups.createGroup(group);
  await ann.flows.distributeGroupKey(groupId, memberDids);
  return groupId;
}

/**
 * Sends a group key from one phone to another. Returns the epochs whose keys the receiver then has.
 */
async function give(
  groupId: string,
  from: KeyPhone,
  to: KeyPhone,
  keyEpoch: number,
  key = new Uint8Array(32).fill(9),
) {
  const frame = encodeKeyDistFrame({ groupId, keyEpoch, key });
  await to.flows.ingestGroupKey(hexToBytes(bodyOf(from.did)), frame);
  return to.keysOf(groupId);
}

test('whoever is added hears of the group by its key, and reads from then on', async () => {
  const groupId = await aGroup(ben);
  expect([ben.names.get(groupId), await ben.keysOf(groupId)]).toEqual(['Walks', [0]]);

  const { announcement } = await ann.normalGroups.addGroupMembers(groupId, [cat.did]);
  await ann.flows.admitMembers(groupId, [{ did: cat.did }], announcement ?? undefined);
  expect([cat.names.get(groupId), await cat.keysOf(groupId)]).toEqual(['Walks', [2]]);
  expect(ann.lines.at(-1)).toMatch(/^群主添加了/);
});

test('nobody who may not write gets in by a group, but those whose group one has asked to join', async () => {
  cat.strangers.add(ann.did);
  const groupId = await aGroup(cat);
  expect([cat.names.has(groupId), await cat.keysOf(groupId)]).toEqual([false, []]);

  const asked = await aGroup();
  cat.applications.add(asked);
  await ann.normalGroups.addGroupMembers(asked, [cat.did]);
  await ann.flows.admitMembers(asked, [{ did: cat.did }]);
  cat.strangers.clear();
  expect(cat.names.get(asked)).toBe('Walks');
});

test('whoever is added hears of it later when the owner is interrupted', async () => {
  const groupId = await aGroup(ben);
  await ann.normalGroups.addGroupMembers(groupId, [cat.did]);
  expect(cat.names.has(groupId)).toBe(false);
  await ann.flows.recoverMissingGroupKey(groupId);
  expect([cat.names.get(groupId), await cat.keysOf(groupId)]).toEqual(['Walks', [2]]);
});

test('whoever is added while the relay loses messages hears of it later, and once', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  ann.isRobbed = true;
  const groupId = await aGroup(ben);
  await ann.normalGroups.addGroupMembers(groupId, [cat.did]);
  await ann.flows.admitMembers(groupId, [{ did: cat.did }]);
  for (const _ of [1, 2, 3]) await passTime(3000);
  const keys = () => Promise.all([ben, cat].map((phone) => phone.keysOf(groupId)));
  expect(await keys()).toEqual([[], []]);
  ann.isRobbed = false;
  const given = vi.spyOn(cat.flows, 'ingestGroupKey');
  await vi.waitFor(async () => {
    await passTime(3000);
    expect(await keys()).toEqual([[0, 2], [2]]);
  });
  for (const _ of [1, 2, 3]) await passTime(30_000);
  await ann.flows.recoverMissingGroupKey(groupId);
  expect(given).toHaveBeenCalledOnce();
  given.mockRestore();
});

test('a newcomer whose first key belongs to a removal also hears of the group if it gets lost', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const groupId = await aGroup(ben);
  await ann.normalGroups.addGroupMembers(groupId, [cat.did]);
  ann.isRobbed = true;
  const epoch = await ann.normalGroups.removeGroupMember(groupId, ben.did);
  await ann.flows.rotateGroupKeyAfterKick(groupId, epoch, ben.did);
  ann.isRobbed = false;
  expect(await cat.keysOf(groupId)).toEqual([]);
  await vi.waitFor(async () => {
    await passTime(3000);
    expect(await cat.keysOf(groupId)).toContain(epoch);
  });
  expect(await ben.keysOf(groupId)).toEqual([0]);
});

test('whoever is let in before a new phone of the owner has the key gets it with the phone', async () => {
  const groupId = await aGroup(ben);
  await ann.clearKeys(groupId);
  await ann.normalGroups.addGroupMembers(groupId, [cat.did]);
  await ann.flows.admitMembers(groupId, [{ did: cat.did }]);
  expect(await cat.keysOf(groupId)).toEqual([]);
  await ann.flows.recoverMissingGroupKey(groupId);
  await vi.waitFor(async () => expect(await cat.keysOf(groupId)).toEqual([3]));
});

test.each([{ way: 'by a link' }, { way: 'by the owner' }])(
  'who comes in $way gets a new key if only a member has named the present one',
  async ({ way }) => {
    const groupId = await aGroup(ben);
    const ver = await ann.normalGroups.ensureInvite(groupId, ann.did);
    const right = await ben.keyOf(groupId, 0);
    // Ann has a new phone, and Ben gives it a false key.
    await ann.clearKeys(groupId);
    await give(groupId, ben, ann, 0);
    expect(await ann.keysOf(groupId)).toEqual([0]);
    if (way === 'by a link') {
      const { ownerDid } = await cat.normalGroups.joinGroupByInvite(groupId, ver);
      void cat.flows.onGroupJoined(groupId, ownerDid);
    } else {
      await ann.normalGroups.addGroupMembers(groupId, [cat.did]);
      await ann.flows.admitMembers(groupId, [{ did: cat.did }]);
    }
    await vi.waitFor(async () => {
      const keys = await Promise.all([ann, ben, cat].map((phone) => phone.keyOf(groupId, 3)));
      expect(keys[0]).not.toBeNull();
      expect(keys).toEqual(Array(3).fill(keys[0]));
    });
    expect(await ben.keyOf(groupId, 0)).toEqual(right);
  },
);

test('whoever joins by a link asks the owner, who tells the group once', async () => {
  const groupId = await aGroup(ben);
  const ver = await ann.normalGroups.ensureInvite(groupId, ann.did);
  const { ownerDid } = await cat.normalGroups.joinGroupByInvite(groupId, ver);
  const before = ann.lines.length;
  const ask = (member: KeyPhone) =>
    ann.flows.onGroupKeyReq(hexToBytes(bodyOf(member.did)), hexToBytes(groupId));
  // The owner Ann gets three requests for the key at once: from Cat's phone, and through `ask` from
  // a second phone of Cat and from Ben's phone.
  await Promise.all([cat.flows.onGroupJoined(groupId, ownerDid), ask(cat), ask(ben)]);
  await vi.waitFor(async () => expect(await cat.keysOf(groupId)).toEqual([2]));
  await ask(cat);
  const joined = `${bodyOf(cat.did).slice(0, 3)} 通过邀请链接加入群组`;
  expect(ann.lines.slice(before)).toEqual([joined]);
  const newcomer = expect.objectContaining({ memberRef: cat.did, status: 'active' });
  expect(ann.groupStore.getGroupMembers(groupId)).toContainEqual(newcomer);

  const epoch = await ann.normalGroups.removeGroupMember(groupId, cat.did);
  await ann.flows.rotateGroupKeyAfterKick(groupId, epoch, cat.did);
  // A removed member may meet a text that they can't read before they hear of the removal, and then
  // ask for its key.
  await ask(cat);
  expect(ann.lines.slice(before)).toEqual([joined]);
  await cat.normalGroups.joinGroupByInvite(groupId, ver);
  await ask(cat);
  expect(ann.lines.slice(before)).toEqual([joined, joined]);
});

test('whoever left and came back before anybody was there gets a key at once', async () => {
  const groupId = await aGroup(ben);
  const ver = await ann.normalGroups.ensureInvite(groupId, ann.did);
  await cat.normalGroups.joinGroupByInvite(groupId, ver);
  await cat.normalGroups.leaveGroup(groupId, cat.did);
  await cat.normalGroups.joinGroupByInvite(groupId, ver);
  // Each start of the app looks for missing keys like this.
  const look = ann.flows.recoverMissingGroupKey(groupId);
  await ann.flows.onGroupKeyReq(hexToBytes(bodyOf(cat.did)), hexToBytes(groupId));
  await look;
  expect([await cat.keysOf(groupId), await ben.keysOf(groupId)]).toEqual([[4], [0, 4]]);
});

test('whoever has joined asks again soon when a message got lost, and may write meanwhile', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const groupId = await aGroup();
  const ver = await ann.normalGroups.ensureInvite(groupId, ann.did);
  const { ownerDid } = await cat.normalGroups.joinGroupByInvite(groupId, ver);
  ann.isOnline = false;
  void cat.flows.onGroupJoined(groupId, ownerDid);
  await cat.flows.recoverMissingGroupKey(groupId);
  expect(cat.groupStore.isGroupRecovering(groupId)).toBe(false);

  const after = async (condition: () => Promise<void>) => {
    const begun = Date.now();
    await vi.waitFor(async () => {
      await passTime(500);
      await condition();
    });
    return Date.now() - begun;
  };
  await after(async () => expect(cat.groupStore.isGroupRecovering(groupId)).toBe(true));
  ann.isOnline = true;
  const waited = await after(async () => expect(await cat.keysOf(groupId)).toEqual([2]));
  expect(waited).toBeLessThan(15_000);
  expect(cat.groupStore.isGroupRecovering(groupId)).toBe(false);
});

test('whoever has lost the key gets it from any member, also when those asked first sleep', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  // Members who never answer. The store lists members in the order of their base64. These begin
  // with "++++", so they come first.
  const asleep = [1, 2, 3, 4, 5].map((digit) =>
    canonicalDid(`fbefbe${`${digit}`.padStart(26, '0')}`),
  );
  const memberDids = [...asleep, ben.did, cat.did];
  const group = { ownerDid: ann.did, memberDids, name: 'Old' };
  const { groupId } = await ann.normalGroups.createGroup(group);
  await ann.flows.distributeGroupKey(groupId, memberDids);
  await cat.normalGroups.refreshGroupState(groupId, cat.did);
  ann.isOnline = false;
  await cat.clearKeys(groupId);
  const asked = vi.spyOn(ben.flows, 'onGroupKeyReq');
  await cat.flows.recoverMissingGroupKey(groupId);
  expect(await cat.keysOf(groupId)).toEqual([]);
  await vi.waitFor(async () => {
    await passTime(5000);
    expect(asked).toHaveBeenCalled();
  });
  // Here only `waitFor` moves the clock, in small steps. With the long steps of `passTime`, Cat
  // would get the key from Ben too late for this check.
  await vi.waitFor(async () => expect(await cat.keysOf(groupId)).toEqual([0]));
});

test('a key that comes when the app is back in front lets its member write', async () => {
  const groupId = await aGroup(ben);
  await ben.clearKeys(groupId);
  ben.groupStore.setGroupRecovering(groupId, true);
  ben.flows.clearKeyState();
  await ann.flows.distributeGroupKey(groupId, [ben.did]);
  expect([await ben.keysOf(groupId), ben.groupStore.isGroupRecovering(groupId)]).toEqual([
    [0],
    false,
  ]);
});

test('a group hears of who joined while its owner was cut off', async () => {
  const groupId = await aGroup(ben);
  const ver = await ann.normalGroups.ensureInvite(groupId, ann.did);
  await cat.normalGroups.joinGroupByInvite(groupId, ver);
  await ann.normalGroups.refreshGroupState(groupId, ann.did);
  const before = ann.lines.length;
  ann.isOnline = false;
  await ann.flows.onGroupKeyReq(hexToBytes(bodyOf(cat.did)), hexToBytes(groupId));
  expect(ann.lines.slice(before)).toEqual([expect.stringContaining('通过邀请链接加入群组')]);

  ann.isOnline = true;
  await ann.flows.recoverMissingGroupKey(groupId);
  expect(await cat.keysOf(groupId)).toEqual([2]);
});

test.each([
  { fault: 'the answer of the store is lost', path: '/groups/members/update' },
  { fault: 'the phone is stopped before it makes the key' },
])('a removal comes to its end later when $fault', async ({ path }) => {
  const groupId = await aGroup(ben, cat);
  if (path) failing.set(path, 'after');
  const removal = ann.normalGroups.removeGroupMember(groupId, cat.did);
  await (path ? expect(removal).rejects.toThrow() : removal);

  failing.clear();
  await ann.normalGroups.refreshGroupState(groupId, ann.did);
  await ann.flows.recoverMissingGroupKey(groupId);
  expect(await ann.keysOf(groupId)).toEqual([0, 3]);
  expect([await ben.keysOf(groupId), await cat.keysOf(groupId)]).toEqual([[0, 3], [0]]);
  expect(await ben.keyOf(groupId, 3)).toEqual(await ann.keyOf(groupId, 3));
});

test('whoever waits for the key of a removal sees that, until the owner has made it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const groupId = await aGroup(ben, cat);
  await ben.normalGroups.refreshGroupState(groupId, ben.did);
  await ann.normalGroups.removeGroupMember(groupId, cat.did);
  ann.isOnline = false;
  ben.flows.recoverReplacedKey(groupId);
  await vi.waitFor(async () => {
    await passTime(1000);
    expect(ben.groupStore.isGroupRecovering(groupId)).toBe(true);
  });
  vi.useRealTimers();
  ann.isOnline = true;
  await ann.flows.recoverMissingGroupKey(groupId);
  expect([await ben.keysOf(groupId), ben.groupStore.isGroupRecovering(groupId)]).toEqual([
    [0, 3],
    false,
  ]);
});

test('a removal counts although its store has named a later epoch for an earlier one', async () => {
  const groupId = await aGroup(ben, cat);
  await ann.flows.rotateGroupKeyAfterKick(groupId, 9, cat.did);
  const epoch = await ann.normalGroups.removeGroupMember(groupId, cat.did);
  await expect(ann.flows.rotateGroupKeyAfterKick(groupId, epoch, cat.did)).rejects.toThrow();
  await vi.waitFor(async () => expect(await ben.keysOf(groupId)).toEqual([0, 9, 10]));
  expect(await cat.keysOf(groupId)).not.toContain(10);

  // The store names an epoch far ahead of the group's keys. No key is made for that epoch.
  await ann.normalGroups.removeGroupMember(groupId, ben.did);
  const far = ann.flows.rotateGroupKeyAfterKick(groupId, 2 ** 40, ben.did);
  await expect(far).rejects.toThrow();
  expect(await ann.keysOf(groupId)).not.toContain(2 ** 40);
});

test('members whom a new key has not reached get it with the next look', async () => {
  const dan = await signIn(network.config, 'unreached-dan');
  const eve = await signIn(network.config, 'unreached-eve');
  const groupId = await aGroup(ben, cat, dan, eve);
  const epoch = await ann.normalGroups.removeGroupMember(groupId, eve.did);
  const spies = [ben, cat, dan].map(({ flows }) => {
    const { ingestGroupKey } = flows;
    return vi.spyOn(flows, 'ingestGroupKey').mockImplementation(async (...key) => {
      await ingestGroupKey(...key);
      ann.isOnline = false;
    });
  });
  const holders = async () => {
    const keys = await Promise.all([ben, cat, dan, eve].map((phone) => phone.keysOf(groupId)));
    return keys.filter((epochs) => epochs.includes(epoch)).length;
  };
  await ann.flows.rotateGroupKeyAfterKick(groupId, epoch, eve.did);
  for (const spy of spies) spy.mockRestore();
  expect(await holders()).toBe(1);
  ann.isOnline = true;
  await ann.flows.recoverMissingGroupKey(groupId);
  expect([await holders(), await eve.keysOf(groupId)]).toEqual([3, [0]]);
});

test('whoever could not be sent a key gets it soon, though nothing else makes the owner look', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  let groupId = '';
  async function whileOffline(give: () => Promise<void>): Promise<void> {
    ann.isOnline = false;
    await give();
    ann.isOnline = true;
  }
  const expectKeys = (member: KeyPhone, epochs: number[]) =>
    vi.waitFor(async () => {
      await passTime(3000);
      expect(await member.keysOf(groupId)).toEqual(epochs);
    });

  await whileOffline(async () => {
    groupId = await aGroup(ben);
  });
  await expectKeys(ben, [0]);
  await whileOffline(async () => {
    await ann.normalGroups.addGroupMembers(groupId, [cat.did]);
    await ann.flows.admitMembers(groupId, [{ did: cat.did }]);
  });
  await expectKeys(cat, [2]);
  const toBen = vi.spyOn(ben.flows, 'ingestGroupKey');
  await whileOffline(async () => {
    const epoch = await ann.normalGroups.removeGroupMember(groupId, cat.did);
    await ann.flows.rotateGroupKeyAfterKick(groupId, epoch, cat.did);
  });
  await expectKeys(ben, [0, 3]);
  await ann.flows.recoverMissingGroupKey(groupId);
  expect(toBen).toHaveBeenCalledOnce();
  expect(await cat.keysOf(groupId)).toEqual([2]);
  toBen.mockRestore();
});

test('whoever is added during a look for owed keys gets one later if the first cannot be sent', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const groupId = await aGroup(ben);
  const { fetch } = globalThis;
  const addition = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    const isAddition = `${request[0]}`.endsWith('/members/update');
    if (isAddition) await ann.flows.recoverMissingGroupKey(groupId);
    return fetch(...request);
  });
  await ann.normalGroups.addGroupMembers(groupId, [cat.did]);
  addition.mockRestore();
  ann.isOnline = false;
  await ann.flows.admitMembers(groupId, [{ did: cat.did }]);
  ann.isOnline = true;
  await vi.waitFor(async () => {
    await passTime(3000);
    expect(await cat.keysOf(groupId)).toEqual([2]);
  });
});

test('whoever was removed gets no new key, though the owner was told neither of that nor who is left', async () => {
  const groupId = await aGroup(ben, cat);
  failing.set('/groups/members/update', 'after');
  await expect(ann.normalGroups.removeGroupMember(groupId, cat.did)).rejects.toThrow();
  failing.clear();
  failing.set('/groups/members/list', 'before');
  await ann.flows.recoverMissingGroupKey(groupId);
  failing.clear();
  await ann.flows.recoverMissingGroupKey(groupId);
  const [, newest] = await ann.keysOf(groupId);
  expect([await ben.keysOf(groupId), await cat.keysOf(groupId)]).toEqual([[0, newest], [0]]);
});

test('a look for keys while all are sent a new one does not send it twice', async () => {
  const groupId = await aGroup(ben, cat);
  const epoch = await ann.normalGroups.removeGroupMember(groupId, cat.did);
  const { ingestGroupKey } = ben.flows;
  const given = vi.spyOn(ben.flows, 'ingestGroupKey').mockImplementationOnce(async (...key) => {
    await ingestGroupKey(...key);
    // The owner's device looks for missing keys, as it does whenever a member asks for one.
    await ann.flows.recoverMissingGroupKey(groupId);
  });
  await ann.flows.rotateGroupKeyAfterKick(groupId, epoch, cat.did);
  expect(given).toHaveBeenCalledOnce();
  given.mockRestore();
});

test.each([{ newcomers: 'members of a new group' }, { newcomers: 'people who are added' }])(
  'a look for keys while $newcomers are sent theirs only makes up for what got lost',
  async ({ newcomers }) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
    const isNew = newcomers === 'members of a new group';
    const dids = [ben.did, cat.did];
    const group = { ownerDid: ann.did, memberDids: isNew ? dids : [], name: 'Walks' };
    const { groupId } = await ann.normalGroups.createGroup(group);
    if (!isNew) await ann.normalGroups.addGroupMembers(groupId, dids);
    let look: Promise<void> | undefined;
    const toBen = vi.spyOn(ben.flows, 'ingestGroupKey').mockImplementationOnce(async () => {
      // The owner's device looks for missing keys whenever it asks the store for news.
      look = ann.flows.recoverMissingGroupKey(groupId);
      for (const _ of [1, 2, 3, 4, 5]) await passTime(100);
      throw new Error('offline');
    });
    const toCat = vi.spyOn(cat.flows, 'ingestGroupKey');
    await (isNew
      ? ann.flows.distributeGroupKey(groupId, dids)
      : ann.flows.admitMembers(groupId, [{ did: ben.did }, { did: cat.did }]));
    await look;
    expect([ben, cat].map(({ names }) => names.get(groupId))).toEqual(['Walks', 'Walks']);
    expect(toCat).toHaveBeenCalledOnce();
    for (const spy of [toBen, toCat]) spy.mockRestore();
  },
);

test('whoever is added by mistake is sent no key until they are added again', async () => {
  const groupId = await aGroup();
  const asAdded = { groupId, role: 'member', status: 'active', source: 'owner-add' } as const;
  const add = async (...dids: Did[]) => {
    const { added } = await ann.normalGroups.addGroupMembers(groupId, dids);
    const newcomers = added.map(({ did, epoch }) => ({
      did,
      membership: { ...asAdded, memberRef: did, joinedEpoch: epoch, muteUntil: 0 },
    }));
    await ann.flows.admitMembers(groupId, newcomers);
  };
  const toBen = vi.spyOn(ben.flows, 'ingestGroupKey').mockImplementationOnce(async () => {
    const epoch = await ann.normalGroups.removeGroupMember(groupId, cat.did);
    await ann.flows.rotateGroupKeyAfterKick(groupId, epoch, cat.did);
  });
  const toCat = vi.spyOn(cat.flows, 'ingestGroupKey');
  await add(ben.did, cat.did);
  expect(await ben.keysOf(groupId)).toEqual([4]);
  expect(toCat).toHaveBeenCalledTimes(0);
  await add(cat.did);
  expect(await cat.keysOf(groupId)).toEqual([5]);
  for (const spy of [toBen, toCat]) spy.mockRestore();
});

test('of two removals at once, the key of the second is owed until it is out', async () => {
  const dan = await signIn(network.config, 'twice-dan');
  const eve = await signIn(network.config, 'twice-eve');
  const groupId = await aGroup(ben, cat, dan, eve);
  const first = await ann.normalGroups.removeGroupMember(groupId, eve.did);
  const { ingestGroupKey } = ben.flows;
  let second = 0;
  const removeAnother = async (...key: Parameters<typeof ingestGroupKey>) => {
    await ingestGroupKey(...key);
    second = await ann.normalGroups.removeGroupMember(groupId, dan.did);
    await ann.flows.rotateGroupKeyAfterKick(groupId, second, dan.did);
    ann.isOnline = true;
  };
  const loseLine = async (...key: Parameters<typeof ingestGroupKey>) => {
    await ingestGroupKey(...key);
    ann.isOnline = false;
  };
  const spy = vi.spyOn(ben.flows, 'ingestGroupKey');
  spy.mockImplementationOnce(removeAnother).mockImplementationOnce(loseLine);
  await ann.flows.rotateGroupKeyAfterKick(groupId, first, eve.did);
  spy.mockRestore();
  await ann.flows.recoverMissingGroupKey(groupId);
  const keys = await Promise.all([ben, cat, dan, eve].map((phone) => phone.keysOf(groupId)));
  expect(keys.map((epochs) => epochs.includes(second))).toEqual([true, true, false, false]);
});

test('whoever joins before the key of a removal is out gets none from before their time', async () => {
  const groupId = await aGroup(ben);
  const ver = await ann.normalGroups.ensureInvite(groupId, ann.did);
  await ann.normalGroups.addGroupMembers(groupId, [cat.did]);
  const epoch = await ann.normalGroups.removeGroupMember(groupId, cat.did);
  ann.isOnline = false;
  await ann.flows.rotateGroupKeyAfterKick(groupId, epoch, cat.did);
  await cat.normalGroups.joinGroupByInvite(groupId, ver);

  ann.isOnline = true;
  await ann.flows.recoverMissingGroupKey(groupId);
  expect([await ben.keysOf(groupId), await cat.keysOf(groupId)]).toEqual([[0, 3], [4]]);
});

test.each([
  { event: 'is back', restarts: false },
  { event: 'has restarted', restarts: true },
])(
  'whoever is let in while the owner is cut off can read the announcement once the owner $event',
  async ({ restarts }) => {
    // The imported functions act for the phone that signed in last.
    const newcomer = await signIn(network.config, `newcomer-${restarts}`);
    const { refreshAnnouncement } = await import(
      '@/services/groups/announcements/announcement-service'
    );
    const owner = await signIn(network.config, `owner-${restarts}`);
    const announcements = await import('@/services/groups/announcements/announcement-state');
    const { writeAnnouncement } = await import(
      '@/services/groups/announcements/announcement-service'
    );
    const group = { ownerDid: owner.did, memberDids: [ben.did, cat.did], name: 'Walks' };
    const { groupId } = await owner.normalGroups.createGroup(group);
    const announcement = { selfDid: owner.did, groupId, isPrivacy: false, text: 'At nine' };
    await writeAnnouncement(announcement);

    owner.isOnline = false;
    const epoch = await owner.normalGroups.removeGroupMember(groupId, ben.did);
    await owner.flows.rotateGroupKeyAfterKick(groupId, epoch, ben.did);
    await owner.normalGroups.addGroupMembers(groupId, [newcomer.did]);
    await owner.flows.admitMembers(groupId, [{ did: newcomer.did }]);
    owner.isOnline = true;
    if (restarts) {
      announcements.clearAnnouncementsInMemory();
      announcements.bindAnnouncementAccount(owner.did);
    }
    await owner.flows.recoverMissingGroupKey(groupId);
    await vi.waitFor(async () => {
      const { plain } = await refreshAnnouncement(newcomer.did, groupId, false);
      expect(plain?.text).toBe('At nine');
    });
  },
);

test('whoever gets the newest key can ask for an earlier one at once', async () => {
  const groupId = await aGroup(ben, cat);
  await ann.normalGroups.addGroupMembers(groupId, [canonicalDid('d'.repeat(32))]);
  await cat.clearKeys(groupId);
  for (const phone of [ann, ben]) phone.isOnline = false;
  await cat.flows.recoverMissingGroupKey(groupId, 0);
  for (const phone of [ann, ben]) phone.isOnline = true;
  expect(await give(groupId, ann, cat, 2)).toEqual([2]);
  await cat.flows.recoverMissingGroupKey(groupId, 0);
  await vi.waitFor(async () => expect(await cat.keysOf(groupId)).toEqual([0, 2]));
});

test('the newest key may come while the store is slow to answer the search for it', async () => {
  const groupId = await aGroup(ben, cat);
  await ann.normalGroups.addGroupMembers(groupId, [canonicalDid('d'.repeat(32))]);
  await cat.clearKeys(groupId);
  const { fetch } = globalThis;
  const answer = createDeferred<Response>();
  const held = vi.fn((..._request: Parameters<typeof fetch>) => answer.promise);
  // Holds back only what the search asks first, because phones may still be busy with earlier groups.
  const isHeld = (url: unknown) => held.mock.calls.length === 0 && `${url}`.endsWith('/groups/get');
  const asked = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation((...request) => (isHeld(request[0]) ? held : fetch)(...request));
  const search = cat.flows.recoverMissingGroupKey(groupId, 0);
  await vi.waitFor(() => expect(held).toHaveBeenCalledOnce());
  expect(await give(groupId, ann, cat, 2)).toEqual([2]);
  void cat.flows.recoverMissingGroupKey(groupId, 0);
  await vi.waitFor(async () => expect(await cat.keysOf(groupId)).toEqual([0, 2]));
  answer.resolve(await fetch(...(held.mock.calls[0] ?? [''])));
  await search;
  asked.mockRestore();
});

test('members give only keys that are missing and that the group has', async () => {
  const groupId = await aGroup(ben);
  expect(await give(groupId, ben, ann, 2)).toEqual([0]);
  await ann.normalGroups.addGroupMembers(groupId, [cat.did]);
  expect(await give(groupId, ben, ann, 2)).toEqual([0, 2]);
  expect(await give(groupId, ann, ben, 2)).toEqual([0, 2]);

  await ann.normalGroups.removeGroupMember(groupId, cat.did);
  expect(await give(groupId, cat, ben, 3)).toEqual([0, 2]);
  failing.set('/groups/members/check', 'before');
  await expect(give(groupId, ann, cat, 3)).rejects.toThrow();
});

test('nobody writes with a key that a member has made up for a group whose key they have', async () => {
  const groupId = await aGroup(ben, cat);
  for (const phone of [ann, ben]) expect(await give(groupId, cat, phone, 1)).toEqual([0]);

  await ann.normalGroups.addGroupMembers(groupId, [(await signIn(network.config, 'next-dan')).did]);
  for (const phone of [ann, ben]) expect(await give(groupId, cat, phone, 2)).toEqual([0, 2]);
  const right = await ann.keyOf(groupId, 2);
  expect(await ben.keyOf(groupId, 2)).toEqual(right);
  expect(right).not.toEqual(new Uint8Array(32).fill(9));
});

test.each([
  { name: 'of a member', dan: 'false-dan' },
  { name: 'to which only the store leads', dan: 'stepped-dan' },
])('a false key $name gives way to that of the owner', async ({ name, dan: address }) => {
  const dan = await signIn(network.config, address);
  const groupId = await aGroup(ben, cat, dan);
  const epoch = await ann.normalGroups.removeGroupMember(groupId, dan.did);
  if (name === 'of a member') await give(groupId, ben, cat, epoch);
  else await cat.stepTo(groupId, epoch, new Uint8Array(32).fill(9));
  expect(await cat.keysOf(groupId)).toContain(epoch);
  await ann.flows.rotateGroupKeyAfterKick(groupId, epoch, dan.did);
  const right = await ann.keyOf(groupId, epoch);
  expect(await cat.keyOf(groupId, epoch)).toEqual(right);
  await give(groupId, ben, cat, epoch);
  expect(await cat.keyOf(groupId, epoch)).toEqual(right);
});

test("a false key of a member gives way to that of the user's other phone", async () => {
  const groupId = await aGroup(ben, cat);
  ann.isOnline = false;
  await cat.clearKeys(groupId);
  await give(groupId, ben, cat, 0);
  const right = new Uint8Array(32).fill(8);
  await give(groupId, cat, cat, 0, right);
  expect(await cat.keyOf(groupId, 0)).toEqual(right);

  // The owner's key is final.
  await give(groupId, ann, cat, 0, right);
  await give(groupId, cat, cat, 0);
  expect(await cat.keyOf(groupId, 0)).toEqual(right);
});

test('an owner to whom members give different keys asks again, and then makes a new one', async () => {
  const groupId = await aGroup(ben, cat);
  await ben.clearKeys(groupId);
  await ben.putKey(groupId, 0, new Uint8Array(32).fill(9));
  await ann.clearKeys(groupId);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  await ann.flows.recoverMissingGroupKey(groupId);
  for (let seconds = 0; seconds < 90; seconds += 1) await passTime(1000);
  vi.useRealTimers();
  const [newest = 0] = (await ann.keysOf(groupId)).slice(-1);
  expect(newest).toBeGreaterThan(1);
  for (const member of [ben, cat]) {
    expect(await member.keyOf(groupId, newest)).toEqual(await ann.keyOf(groupId, newest));
  }
});

test('a key that comes late brings nobody back into a group', async () => {
  const groupId = await aGroup(ben);
  await ben.normalGroups.leaveGroup(groupId, ben.did);
  expect(await give(groupId, ann, ben, 2)).toEqual([]);
  expect(ben.names.has(groupId)).toBe(false);
});

test('without steps the owner gives the present key to everybody', async () => {
  const config = { ...network.config, GROUP_KEY_STEP: false };
  const [dan, eve] = [await signIn(config, 'dan'), await signIn(config, 'eve')];
  const group = { ownerDid: dan.did, memberDids: [ben.did], name: 'Old' };
  const { groupId } = await dan.normalGroups.createGroup(group);
  const ver = await dan.normalGroups.ensureInvite(groupId, dan.did);
  await eve.normalGroups.joinGroupByInvite(groupId, ver);
  await eve.flows.onGroupJoined(groupId, dan.did);
  await vi.waitFor(async () => expect(await eve.keysOf(groupId)).toEqual([0]));

  const epoch = await dan.normalGroups.removeGroupMember(groupId, ben.did);
  await dan.normalGroups.refreshGroupState(groupId, dan.did);
  await dan.flows.rotateGroupKeyAfterKick(groupId, epoch, ben.did);
  expect(await eve.keysOf(groupId)).toEqual([0, epoch]);
  expect(await ben.keysOf(groupId)).not.toContain(epoch);

  const { groupId: masks } = await dan.privacyGroups.createPrivacyGroup(dan.did, 'Masks');
  await eve.privacyGroups.joinPrivacyByInvite(eve.did, await dan.inviteTo(masks));
  await eve.flows.onPrivacyGroupJoined(masks);
  await vi.waitFor(async () => expect(await eve.keysOf(masks)).toEqual([1]));
});
