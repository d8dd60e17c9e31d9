import { randomBytes } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { genGk } from '@/services/crypto/social-crypto';
import { buildGroupBundle } from '@/services/groups/wire/group-bundle';
import { outgoingHead, publishToGroup } from '@/services/groups/wire/group-wire-message';
import {
  type PrivacyGroupSending,
  publishKeyUpdate,
  publishPrivacyGroupMessage,
} from '@/services/groups/wire/privacy-group-transport';
import { MSG_TYPE } from '@/services/wire/message-types';
import { encodeGroupBundle } from '@/services/wire/relay-codec';
import { type LocalNetwork, startLocalNetwork } from '../../network.ts';
import { asMember, base64, registerPhone, type TestPhone } from '../../test-phone.ts';
import { fileMessage } from '../messages.ts';
import { addressOf } from './group-book.ts';

let network: LocalNetwork;
let ann: TestPhone;
let ben: TestPhone;

beforeAll(async () => {
  network = await startLocalNetwork();
  ann = await registerPhone(network, 'ann@example.com');
  ben = await registerPhone(network, 'ben@example.com');
});
afterAll(() => network.stop());

const NOW = Date.now();
const KEY = new Uint8Array(32).fill(1);
const hexOf = (text: string) => Buffer.from(text, 'base64').toString('hex');
const stampOf = (seq: number) => ({ seq, hlc: { l: NOW, c: seq }, timestamp: NOW });

const transport = {
  publish: async (topic: string, payload: Uint8Array) =>
    void fileMessage(network.state, NOW, topic, payload),
};
const countStored = (groupId: string) => network.state.messages.list(addressOf(groupId)).length;

/** Sends a text in Ben's name. Another `signer` plays somebody who only pretends to be Ben. */
async function write(groupId: string, messageType: number = MSG_TYPE.TEXT, signer = ben) {
  const did = ben.didText;
  const deviceIdHex = hexOf(ben.device.deviceId);
  const [signerPub = '', sigAcctIK = ''] = [signer.grant.signerPub, signer.grant.sigAcctIk].map(
    hexOf,
  );
  const keys = { signerSk: Buffer.from(signer.signer.secretKey).toString('hex'), signerPub };
  const sender = { did, deviceIdHex, ...keys, grant: { signerPub, did, sigAcctIK } };
  const from = {
    sender: Buffer.from(ben.did, 'base64'),
    deviceId: Buffer.from(ben.device.deviceId, 'base64'),
  };
  const head = outgoingHead(hexOf(groupId), from, stampOf(1), { messageType });
  const bundle = buildGroupBundle(sender, hexOf(groupId), 1, head, KEY, 'Hello');
  await publishToGroup(transport, head, encodeGroupBundle(bundle));
}

test.each<[string, number, (groupId: string) => Promise<unknown>]>([
  ['a member', 1, (groupId) => write(groupId)],
  ['a member who is muted', 0, (groupId) => mute(groupId, ben.did).then(() => write(groupId))],
  ['a member while all are muted', 0, (groupId) => mute(groupId).then(() => write(groupId))],
  [
    'a muted member who only reacts',
    1,
    (groupId) => mute(groupId).then(() => write(groupId, MSG_TYPE.REACTION)),
  ],
  [
    'somebody who has left',
    0,
    (groupId) => ben.ask('/v1/groups/leave', { groupId }).then(() => write(groupId)),
  ],
  ['somebody else in their name', 0, (groupId) => write(groupId, MSG_TYPE.TEXT, ann)],
])('of %s it keeps %i', async (_, count, send) => {
  const groupId = base64(randomBytes(16));
  const group = { groupId, ownerDid: ann.did, name: 'Walks', memberCap: 3 };
  const type = 'GROUP_TYPE_NORMAL' as const;
  await ann.ask('/v1/groups/create', { group: { ...group, type }, initialMembers: [ben.did] });
  await send(groupId);
  expect(countStored(groupId)).toBe(count);
});

const mute = (groupId: string, member?: string) =>
  ann.ask('/v1/groups/mute/set', { groupId, until: String(NOW + 1e6), ...(member && { member }) });

test('in a private group, two devices with one key and one count are both heard', async () => {
  const groupId = base64(randomBytes(16));
  const identity = genGk();
  const ownerAnon = base64(identity.sign.publicKey);
  const group = { groupId, ownerAnon, name: 'Masks', memberCap: 3, inviteVer: 1 };
  await asMember(network, identity)('/v1/privacy-groups/create', { group, originalExpiry: '0' });
  const payloads: Uint8Array[] = [];
  const sending: PrivacyGroupSending = {
    transport: {
      async publish(topic, payload) {
        payloads.push(payload);
        await transport.publish(topic, payload);
      },
    },
    ...{ identity, groupId: hexOf(groupId), ...stampOf(1) },
  };
  const say = (as = identity) =>
    publishPrivacyGroupMessage({ ...sending, identity: as }, { keyEpoch: 1, key: KEY }, 'Hello');
  await say();
  await say();
  expect(countStored(groupId)).toBe(2);
  // The phone publishes the same payloads again, because the answer was lost.
  for (const payload of [...payloads]) await transport.publish('', payload);
  expect(countStored(groupId)).toBe(2);

  const stranger = genGk();
  await say(stranger);
  const box = [identity.box.publicKey];
  await publishKeyUpdate({ ...sending, identity: stranger }, { keyEpoch: 2, key: KEY }, box);
  expect(countStored(groupId)).toBe(2);
  await publishKeyUpdate(sending, { keyEpoch: 2, key: KEY }, box);
  expect(countStored(groupId)).toBe(3);
});
