import { expect } from 'vitest';
import { hlcEncode10 } from '@/services/relay/addresses';
import { bytesToB64, hexToB64 } from '@/services/store/bytes';
import { test } from '../kit.ts';
import { SLOW } from './callers.ts';
import { join, textsOf } from './person.ts';

const ACCOUNT = '/v1/users/account-ik';
const MEMBERS = '/v1/groups/members/list';
const FAR = 2 ** 53;
const NEXT_YEAR = Date.now() + 365 * 24 * 3_600_000;
const bytes = (length: number, value: number) => bytesToB64(new Uint8Array(length).fill(value));

test('a store that calls an identity revoked signs it out, and nothing is lost', async ({
  network,
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  await ben.phone.write(ann.did, 'Keep this');
  await ann.phone.received(ben.did, 'Keep this');
  const device = await ann.phone.deviceSession();

  const end = network.lie(ACCOUNT, (reply) => ({ ...reply, valid: false }));
  await ann.phone.wake();
  await expect.poll(() => ann.phone.events, SLOW).toEqual([{ notice: '该账号已注销' }]);
  expect(await ann.phone.auth()).toMatchObject({ loggedIn: false });
  // The store still calls the identity revoked. The sign-in on another phone must not delete the
  // backup because of that.
  const other = await startPhone('other');
  expect(await other.recover('google', 'ann@example.com')).toBeNull();
  end();

  await ben.phone.write(ann.did, 'Meanwhile');
  expect(await ann.phone.recover('google', 'ann@example.com')).toBe(ann.did);
  expect(await ann.phone.deviceSession()).toMatchObject({ deviceId: device?.deviceId });
  await expect.poll(() => textsOf(ann, ben), SLOW).toEqual(['Keep this', 'Meanwhile']);
  expect(await other.recover('google', 'ann@example.com')).toBe(ann.did);
});

test.for([
  {
    name: 'a cursor behind all that will ever come',
    lie: () => ({
      messages: [],
      maxPullIndex: { hlc: bytes(10, 255), senderDeviceId: bytes(16, 255), senderSeq: `${FAR}` },
      reachedEnd: true,
    }),
  },
  {
    name: 'a damaged cursor',
    lie: () => ({
      messages: [],
      maxPullIndex: { hlc: 'x', senderDeviceId: 7, senderSeq: {} },
      reachedEnd: true,
    }),
  },
  {
    name: 'a forged message from the future',
    lie: (reply: Readonly<Record<string, unknown>>) => {
      const [first] = reply.messages as object[];
      const messageId = { senderDeviceId: bytes(16, 9), senderSeq: '1' };
      const hlc = bytesToB64(hlcEncode10({ l: NEXT_YEAR, c: 0 }));
      const forged = { ...first, messageId, hlc: { physicalTime: `${NEXT_YEAR}` } };
      return first && { messages: [forged], maxPullIndex: { ...messageId, hlc }, reachedEnd: true };
    },
  },
  {
    name: 'a number that none comes after',
    lie: ({ messages, ...reply }: Readonly<Record<string, unknown>>) => {
      const [first] = messages as object[];
      const messageId = { senderDeviceId: bytes(16, 9), senderSeq: `${FAR}` };
      return first && { ...reply, messages: [...(messages as object[]), { ...first, messageId }] };
    },
  },
])(
  'a store that gives $name hides nothing for longer than it lies',
  async ({ name, lie }, { network, startPhone }) => {
    const people = ['cat', 'dan'].map((each) => `${each} ${name}`.replaceAll(' ', '-'));
    const [cat, dan] = await join(startPhone, ...(people as [string, string]));
    await dan.phone.write(cat.did, 'one');
    await cat.phone.received(dan.did, 'one');
    let lies = 0;
    const end = network.lie('/v1/messages', (reply) => {
      lies += 1;
      return lie(reply);
    });
    await cat.phone.stop();
    await dan.phone.write(cat.did, 'two');
    await cat.phone.start();
    await cat.phone.sync();
    await expect.poll(() => lies, SLOW).toBeGreaterThan(0);
    await cat.phone.stop();
    end();
    await cat.phone.start();
    await cat.phone.sync();
    await expect.poll(() => textsOf(cat, dan), SLOW).toEqual(['one', 'two']);
  },
);

test('a store that calls a member removed hides their texts only while it lies', async ({
  network,
  startPhone,
}) => {
  const [eva, fox] = await join(startPhone, 'eva', 'fox');
  const group = await fox.phone.makeGroup('Walks', [eva.did]);
  const texts = ['one', 'two', 'three'];
  let lastWrittenAt = 0;
  for (const text of texts) {
    lastWrittenAt = Date.now();
    await fox.phone.write(group, text);
    await eva.phone.received(group, text);
  }
  /** Starts the phone again. Call the result to open the group and get the texts that it shows. */
  async function restart() {
    await eva.phone.stop();
    await eva.phone.start();
    await eva.phone.sync();
    return async () => {
      await eva.phone.glanceAtGroup(group);
      return (await eva.phone.talk(group)).map(({ text }) => text).slice(1);
    };
  }

  const self = hexToB64(eva.did.slice('did:zq:'.length));
  const ends = [
    network.lie(MEMBERS, ({ members, ...reply }) => ({
      ...{ ...reply, membersRevision: '99' },
      members: (members as { memberDid: string }[]).map((member) =>
        member.memberDid === self ? member : { ...member, status: 'MEMBER_STATUS_REMOVED' },
      ),
    })),
    // The false server hides only the last text. If it returned no messages at all, the phone would
    // assume that the store had deleted them because of their age, and would go on showing them.
    network.lie('/v1/messages', ({ messages, ...reply }) => ({
      ...reply,
      messages: (messages as { serverTimestamp: string }[]).filter(
        ({ serverTimestamp }) => Number(serverTimestamp) < lastWrittenAt,
      ),
    })),
  ];
  await expect.poll(await restart(), SLOW).toEqual(['one', 'two']);
  for (const end of ends) end();
  await expect.poll(await restart(), SLOW).toEqual(texts);
});

/** Ida joins Gus's group and writes "I do" there while his phone is off. */
async function writeWithoutGus(
  startPhone: Parameters<typeof join>[0],
  name: string,
  isPrivate = false,
) {
  const people = ['gus', 'hal', 'ida'].map((each) => `${each} ${name}`.replaceAll(' ', '-'));
  const [gus, hal, ida] = await join(startPhone, ...(people as [string, string, string]));
  const group = await (isPrivate
    ? gus.phone.makePrivateGroup('Masks')
    : gus.phone.makeGroup('Walks'));
  const link = await gus.phone.inviteTo(group);
  await hal.phone.joinGroup(link);
  await hal.phone.write(group, 'Who comes?');
  await gus.phone.received(group, 'Who comes?');
  await gus.phone.stop();
  await ida.phone.joinGroup(link);
  await ida.phone.write(group, 'I do');
  await hal.phone.received(group, 'I do');
  const texts = async () => (await gus.phone.talk(group)).map(({ text }) => text);
  return { gus, hal, ida, group, texts };
}

test.for([
  { lie: 'a false account key', path: ACCOUNT, restarts: false },
  { lie: 'a false account key', path: ACCOUNT, restarts: true },
  { lie: 'a list without a member', path: MEMBERS, restarts: false },
  { lie: 'a private list without a member', path: '/v1/privacy-groups/roster', restarts: false },
])(
  'texts that are fetched while a store gives $lie come later (restarts: $restarts)',
  async ({ lie, path, restarts }, { network, startPhone }) => {
    const isPrivate = lie.includes('private');
    const name = `${lie} ${restarts}`;
    const { gus, ida, group, texts } = await writeWithoutGus(startPhone, name, isPrivate);
    const { identity } = await ida.phone.groupSecrets(group);
    const her = identity ? bytesToB64(identity.sign.publicKey) : hexToB64(ida.did.slice(7));
    const isOther = (member: object) => !JSON.stringify(member).includes(her);
    const end = network.lie(path, ({ members = [], ...reply }, request) => {
      if (path !== ACCOUNT) return { ...reply, members: (members as object[]).filter(isOther) };
      return request.includes(her) ? { ...reply, accountIkPub: bytes(32, 5) } : undefined;
    });
    await gus.phone.start();
    await gus.phone.sync();
    expect(await texts()).not.toContain('I do');
    if (restarts) await gus.phone.stop();
    end();
    if (restarts) await gus.phone.start();
    await expect.poll(texts, SLOW).toContain('I do');
  },
);

test.for([
  { lie: 'there is no new key', member: { source: '' }, record: { keyEpoch: '1' } },
  { lie: 'all joined later', member: { source: 'invite-v2', joinedEpoch: '99' }, record: {} },
])(
  'a text that can not be read while a store says that $lie comes later',
  async ({ lie, member, record }, { network, startPhone }) => {
    const { gus, hal, ida, texts } = await writeWithoutGus(startPhone, lie);
    // With these phones off, nobody can send Gus the key of Ida's text. He can derive it from his
    // older key, once the store admits that the group's key changed because Ida joined.
    for (const { phone } of [hal, ida]) await phone.stop();
    const ends = [
      network.lie(MEMBERS, ({ members, ...reply }) => ({
        ...{ ...reply, members: (members as object[]).map((each) => ({ ...each, ...member })) },
      })),
      network.lie('/v1/groups/get', ({ group, ...reply }) => ({
        ...{ ...reply, group: { ...Object(group), ...record } },
      })),
    ];
    await gus.phone.start();
    await gus.phone.sync();
    expect(await texts()).not.toContain('I do');
    for (const end of ends) end();
    await expect.poll(texts, SLOW).toContain('I do');
  },
);
