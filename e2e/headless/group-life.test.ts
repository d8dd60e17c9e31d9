import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { expect } from 'vitest';
import { didHex } from '@/lib/did';
import { MSG_TYPE } from '@/services/wire/message-types';
import {
  decodeGroupBundle,
  decodeMessage,
  decodePrivacyGroupMessage,
} from '@/services/wire/relay-codec';
import type { LocalNetwork } from '../../localnet/network.ts';
import { WAIT_MS } from '../../test/patience.ts';
import { test } from '../kit.ts';
import { join, type Person } from './person.ts';
import { seededRandom } from './seeded-random.ts';

const STEPS = 60;
const SLOW = { timeout: WAIT_MS, interval: 1000 };

/** Records, by message id, the key epoch under which each text was sent. */
function watchEpochs(network: LocalNetwork): Map<string, number> {
  const epochs = new Map<string, number>();
  network.overhear((_topic, payload) => {
    const message = decodeMessage(payload);
    const { sender, receiver, messageId, messageType, messageContent } = message;
    const isKey = messageType === MSG_TYPE.PRIVACY_KEY_UPDATE;
    if (receiver.length !== 32 || !messageId || isKey) return;
    const isPrivate = sender.length === 0;
    const decode = isPrivate ? decodePrivacyGroupMessage : decodeGroupBundle;
    const content = decode(messageContent);
    const author = 'signPub' in content ? content.signPub : messageId.senderDeviceId;
    epochs.set(`${bytesToHex(author)}:${messageId.senderSeq}`, content.keyEpoch);
  });
  return epochs;
}

const base64 = (hex: string) => Buffer.from(hexToBytes(hex)).toString('base64');

test.for(['normal', 'private'])(
  'after any life of a %s group, all show the same of what they may read',
  async (kind, { network, startPhone }) => {
    const people = await join(
      startPhone,
      ...['ann', 'ben', 'cat', 'dan', 'eve'].map((name) => `${name}-${kind}`),
    );
    const [owner, ...others] = people as [Person, ...Person[]];
    const epochs = watchEpochs(network);
    const group = await (kind === 'normal'
      ? owner.phone.makeGroup('Life')
      : owner.phone.makePrivateGroup('Life'));
    const link = await owner.phone.inviteTo(group);
    const random = seededRandom(Number(process.env.LIFE_SEED ?? 7));
    const one = <T>(list: readonly T[]): T | undefined => list[random(list.length)];
    const life: string[] = [];
    let outage = Promise.resolve();

    /**
     * The hex digits of a person's DID or, in a private group, of their signing key. Empty if they
     * have none.
     */
    const nameOf = async ({ phone, did }: Person) => {
      if (kind === 'normal') return didHex(did);
      const { identity } = await phone.groupSecrets(group);
      return identity ? bytesToHex(identity.sign.publicKey) : '';
    };
    const isInside = async ({ phone }: Person) =>
      (await phone.myGroups()).some(({ groupId }) => groupId === group);

    const acts: Record<string, (person: Person, step: number) => Promise<unknown>> = {
      async writes({ phone }, step) {
        await phone.write(group, `text ${step}`);
      },
      async edits({ phone }, step) {
        const own = one(
          (await phone.talk(group)).filter(({ fromMe, system }) => fromMe && !system),
        );
        if (own) await phone.edit(group, own.id, `edit ${step}`);
      },
      async reacts({ phone }) {
        const text = one((await phone.talk(group)).filter(({ system }) => !system));
        if (text) await phone.react(group, text.id, one(['👍', '👋', '🎉']) ?? '');
      },
      async ends({ phone }) {
        await phone.stop();
        await phone.start();
      },
      async leaves(person) {
        if (person !== owner) await person.phone.leaveGroup(group);
      },
      async removes(person) {
        const name = await nameOf(person);
        if (person !== owner && name) {
          await owner.phone.removeFromGroup(group, kind === 'normal' ? person.did : name);
        }
      },
      async loses() {
        await outage;
        const bringBack = await network.takeAway(one(['relay', 'servers'] as const) ?? 'relay');
        outage = new Promise((resolve) => setTimeout(resolve, 500)).then(bringBack);
      },
    };
    const often = ['writes', 'writes', 'writes', 'writes', 'edits', 'reacts', 'reacts', 'ends'];
    const all = [...often, ...often, 'leaves', 'removes', 'loses'];

    for (const { phone } of others) await phone.joinGroup(link);
    for (let step = 0; step < STEPS; step += 1) {
      const person = one(people) ?? owner;
      const act = (await isInside(person)) ? (one(all) ?? 'writes') : 'joins';
      const outcome = await (act === 'joins'
        ? person.phone.joinGroup(link)
        : acts[act]?.(person, step)
      )?.then(
        () => '',
        (error: Error) => ` in vain: ${error.message}`,
      );
      life.push(`${step}: ${people.indexOf(person)} ${act}${outcome}`);
    }
    await outage;

    const memberOf = (name: string) => network.state.members.get(base64(group), base64(name));
    /**
     * Whether this person was a member when the message was sent, and still is. Only the texts and
     * reactions of such people must look the same on all phones: the store may refuse what somebody
     * sent just before leaving, although some members have got it.
     */
    const isOfMember = (id: string, name: string) => {
      const member = memberOf(name);
      const isActive = member?.status === 'MEMBER_STATUS_ACTIVE';
      return isActive && (epochs.get(id) ?? 0) >= member.joinedEpoch;
    };

    async function shown(person: Person) {
      const own = await nameOf(person);
      const bodyOf = (author = own) => (author === 'me' ? own : didHex(author));
      return (await person.phone.talk(group))
        .filter(({ system, status }) => !system && status !== 'failed')
        .map(({ id, text, senderDid, reactions = {} }) => {
          // In a private group, a message's id begins with its author's signing key. Whoever joins
          // again gets a new one.
          const author = kind === 'normal' ? senderDid : id.split(':')[0];
          const present = Object.entries(reactions).filter(([actor]) =>
            isOfMember(id, bodyOf(actor)),
          );
          const emojis = present
            .flatMap(([actor, each]) => each.map((emoji) => emoji + bodyOf(actor).slice(0, 4)))
            .sort();
          const line = `${text} ${emojis.join('')} ${id}`;
          return { id, line, isByMember: isOfMember(id, bodyOf(author)) };
        });
    }

    /** How a person's messages differ from the owner's. Missing messages count too. */
    async function differences(person: Person): Promise<string[]> {
      const member = memberOf(await nameOf(person));
      if (member?.status !== 'MEMBER_STATUS_ACTIVE') return [];
      const isSince = ({ id }: { id: string }) => (epochs.get(id) ?? 0) >= member.joinedEpoch;
      const right = await shown(owner);
      const known = new Set(right.map(({ id }) => id));
      // Leaves out messages that the owner lacks and whose author has left or was removed. The
      // relay may have delivered them to this person, but the store refused them.
      const theirs = (await shown(person)).filter(
        (each) => known.has(each.id) || (isSince(each) && each.isByMember),
      );
      const held = new Set(theirs.map(({ id }) => id));
      const should = right.filter((each) => isSince(each) || held.has(each.id));
      // Texts from before the person last joined are only compared by id, because changes that were
      // made while the person was outside the group never reach them.
      const [is, other] = [theirs, should].map((list) =>
        list.map((each) => (isSince(each) ? each.line : each.id)).join('\n'),
      );
      return is === other ? [] : [`joined at ${member.joinedEpoch}:\n${is}\nshould be:\n${other}`];
    }

    await expect
      .poll(
        async () => {
          await Promise.all(people.map(({ phone }) => phone.sync().catch(() => 0)));
          return (await Promise.all(others.map(differences))).flat();
        },
        { ...SLOW, message: life.join('\n') },
      )
      .toEqual([]);
    expect(await shown(owner)).not.toEqual([]);
  },
);
