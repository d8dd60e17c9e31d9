import { randomBytes } from 'node:crypto';
import { NOBODY } from '@/lib/received-values';
import { ready } from '@/platform/primitives/libsodium';
import { rowId } from '@/services/chat/messages/chat-fixture';
import type { GroupBundle } from '@/services/wire/relay-codec';
import { compare, sized } from './measure.ts';
import { deliverText, type Person, pause, startPhones, textOf } from './phones.ts';

const MANY = 500;
const TEXTS = sized(10_000, 40);
const EPOCHS = 20;

await ready;
const phones = await startPhones();
// These modules are imported only now, because they read the network's settings when they load.
const { upsertConversation, upsertMessage } = await import('@/services/chat/chat-dao');
const { stepChain } = await import('@/services/groups/keys/group-key-chain');
const { buildGroupBundle, openGroupBundle } = await import('@/services/groups/wire/group-bundle');
const { outgoingHead, publishToGroup } = await import('@/services/groups/wire/group-wire-message');
const { hexToB64 } = await import('@/services/store/bytes');
const { did16 } = await import('@/services/e2ee/device-signer');
const { MSG_TYPE } = await import('@/services/wire/message-types');
const { encodeGroupBundle } = await import('@/services/wire/relay-codec');
const { deleteAccountDb, openAccountDb } = await import('@/state/db/account-db');

const [ann, ben, cat] = [
  await phones.join('ann'),
  await phones.join('ben'),
  await phones.join('cat'),
];
const makeGroup = async (name: string): Promise<string> => {
  const groupId = await ann.phone.makeGroup(name, [ben.did, cat.did]);
  await ben.phone.received(groupId, await say(groupId, ann));
  return groupId;
};
const [few, many] = [await makeGroup('Few'), await makeGroup('Many')];
fill(many, MANY - 3, () => ({ joinedEpoch: 1, source: 'create' }));
for (const { phone } of [ann, ben, cat]) await phone.groupMembers(many);

const inGroup = (groupId: string) => () =>
  deliverText({ ...ann, did: groupId }, { ...ben, did: groupId });
const prepare = () => pause(100);

await compare(`a text in a group of ${MANY}, against one in a group of 3`, {
  ...{ atMost: 1.3, rounds: 60, prepare, work: inGroup(many), yardstick: inGroup(few) },
});
await compare('a text in a group of 3, against one to a single person', {
  ...{ atMost: 1, rounds: 60, prepare, work: inGroup(few), yardstick: () => deliverText(ann, ben) },
});

await ben.phone.stop();
const written = await writeToBen(few);
await compare(
  `${TEXTS} stored texts over ${EPOCHS} epochs, against opening and storing one by one`,
  {
    atMost: 2,
    rounds: 1,
    async work() {
      await ben.phone.start();
      await ben.phone.received(few, textOf(TEXTS - 1));
    },
    yardstick: openAndStore,
  },
);
await phones.stop();

/** Sends a text to the group and returns it. */
async function say(groupId: string, { phone }: Person): Promise<string> {
  const text = `hello ${groupId}`;
  await phone.write(groupId, text);
  return text;
}

/** Adds members to a group who have no phones. */
function fill(
  groupId: string,
  count: number,
  rowOf: (number: number) => { joinedEpoch: number; source: 'create' | 'invite-v2' },
): void {
  const { groups, members } = phones.network.state;
  const id = hexToB64(groupId);
  const group = groups.get(id);
  if (!group) throw new Error('no group');
  let { keyEpoch } = group;
  for (let number = 0; number < count; number += 1) {
    const ref = randomBytes(16).toString('base64');
    const row = rowOf(number);
    keyEpoch = Math.max(keyEpoch, row.joinedEpoch);
    const common = { role: 'MEMBER_ROLE_MEMBER', status: 'MEMBER_STATUS_ACTIVE' } as const;
    members.set([id, ref], { ref, ...common, muteUntil: '0', ...row });
  }
  groups.set([id], { ...group, keyEpoch, membersRevision: group.membersRevision + count });
}

/** Fills the store with texts that Ann has written while others joined and Ben was offline. */
async function writeToBen(groupId: string) {
  fill(groupId, EPOCHS - 1, (number) => ({ joinedEpoch: number + 2, source: 'invite-v2' }));
  const own = await ann.phone.deviceSession();
  const [first] = (await ann.phone.groupSecrets(groupId)).keys;
  const { accountIkPub } = await ann.phone.prekeys(ann.did);
  if (!own || !first) throw new Error('no keys');
  const keys = [first, ...stepChain(first.key, 1, EPOCHS, groupId)];
  const signer = { ...own, deviceIdHex: own.deviceId };
  const from = {
    sender: did16(ann.did),
    deviceId: new Uint8Array(Buffer.from(own.deviceId, 'hex')),
  };
  const timestamp = Date.now();
  const bundles: { bundle: GroupBundle; key: Uint8Array; seq: number }[] = [];
  const transport = {
    publish: async (_topic: string, payload: Uint8Array) => phones.network.forgeStored(payload),
  };
  for (let text = 0; text < TEXTS; text += 1) {
    const { epoch, key } = keys[Math.floor((text * EPOCHS) / TEXTS)] ?? first;
    const seq = 100_000 + text;
    const stamp = { seq, hlc: { l: timestamp, c: text }, timestamp };
    const head = outgoingHead(groupId, from, stamp, { messageType: MSG_TYPE.GROUP_MESSAGE });
    const bundle = buildGroupBundle(signer, groupId, epoch, head, key, textOf(text));
    await publishToGroup(transport, head, encodeGroupBundle(bundle));
    bundles.push({ bundle, key, seq });
  }
  return { bundles, accountIkPub, deviceIdHex: own.deviceId };
}

async function openAndStore(): Promise<void> {
  const { bundles, accountIkPub, deviceIdHex } = written;
  const db = await openAccountDb(ben.did);
  const talk = { id: few, did: NOBODY, groupId: few, unread: 0, muted: false, messages: [] };
  await upsertConversation(db, { ...talk, hasMore: false }, 0);
  for (const { bundle, key, seq } of bundles) {
    const sender = { did: ann.did, deviceIdHex, seq };
    const text = openGroupBundle(bundle, key, sender, accountIkPub);
    await upsertMessage(db, few, {
      id: rowId(`${deviceIdHex}:${seq}`),
      text,
      ts: seq,
      fromMe: false,
    });
  }
  await deleteAccountDb(ben.did);
}
