import { expect } from 'vitest';
import { test } from '../kit.ts';
import { expectKnown } from './newcomers.ts';
import { join, joinAgain, type Person } from './person.ts';

const SLOW = { timeout: 60_000 };

/** The texts of a group with their edits and reactions, as one member sees them. */
const readGroup = async ({ phone }: Person, groupId: string) =>
  (await phone.talk(groupId))
    .filter(({ system }) => !system)
    .map(({ id, text, reactions = {} }) => ({
      ...{ id, text },
      emojis: Object.values(reactions).flat().sort(),
    }));

const textsIn = async (person: Person, groupId: string) =>
  (await readGroup(person, groupId)).map(({ text }) => text);

const makers = {
  async normal(owner: Person, others: Person[]) {
    return owner.phone.makeGroup(
      'Walks',
      others.map(({ did }) => did),
    );
  },
  async private(owner: Person, others: Person[]) {
    const groupId = await owner.phone.makePrivateGroup('Masks');
    const link = await owner.phone.inviteTo(groupId);
    for (const { phone } of others) await phone.joinGroup(link);
    await expectKnown(owner.phone, groupId, others.length);
    return groupId;
  },
};

/** Makes a group. All members have written and read the others, so they all have the keys. */
async function gather(kind: keyof typeof makers, people: [Person, ...Person[]]): Promise<string> {
  const [owner, ...others] = people;
  const groupId = await makers[kind](owner, others);
  for (const { phone } of people) await expect.poll(() => phone.myGroups(), SLOW).toHaveLength(1);
  const texts: string[] = [];
  for (const person of people) {
    texts.push(`hello ${texts.length}`);
    await person.phone.write(groupId, `hello ${texts.length - 1}`);
    for (const each of people) {
      await expect.poll(() => textsIn(each, groupId), SLOW).toEqual(texts);
    }
  }
  return groupId;
}

test.for(['normal', 'private'] as const)(
  'in a %s group, texts, edits and reactions outlive an outage and the end of the phone',
  async (kind, { network, startPhone }) => {
    const people = await join(startPhone, `ann-${kind}`, `ben-${kind}`, `cat-${kind}`);
    const [ann, ben] = people;
    const group = await gather(kind, people);
    const hello = (await readGroup(ann, group))[1];
    await ben.phone.open(group);
    const statuses = async () => (await ann.phone.talk(group)).map(({ status }) => status);
    await expect.poll(statuses, SLOW).toContain('read');

    const bringBack = [await network.takeAway('relay'), await network.takeAway('servers')];
    for (const text of ['one', 'two', 'three']) await ann.phone.write(group, text);
    const last = (await ann.phone.talk(group)).at(-1);
    await ann.phone.edit(group, last?.id ?? '', 'four');
    await ann.phone.react(group, hello?.id ?? '', '👍');
    await ann.phone.stop();
    for (const bring of bringBack) await bring();
    await ann.phone.start();
    await ben.phone.write(group, 'back again');

    const texts = ['hello 0', 'hello 1', 'hello 2', 'one', 'two', 'four'];
    const all = async () => {
      const seen = await Promise.all(people.map((person) => readGroup(person, group)));
      return seen.map((messages) => messages.filter(({ text }) => text !== 'back again'));
    };
    await expect.poll(async () => (await all())[1]?.map(({ text }) => text), SLOW).toEqual(texts);
    await expect.poll(async () => (await all())[1]?.[1]?.emojis, SLOW).toEqual(['👍']);
    await expect
      .poll(async () => new Set((await all()).map((seen) => JSON.stringify(seen))).size, SLOW)
      .toBe(1);
  },
);

test.for(['normal', 'private'] as const)(
  'in a %s group, what two phones of one member write is neither lost nor doubled',
  async (kind, { startPhone }) => {
    const people = await join(startPhone, `dan-${kind}`, `eve-${kind}`);
    const [dan, eve] = people;
    const group = await gather(kind, people);
    const tablet = await joinAgain(startPhone, `dan-${kind}`);
    await expect.poll(() => tablet.phone.myGroups(), SLOW).toHaveLength(1);
    await eve.phone.write(group, 'hello both');
    // The tablet may also show texts from the last seconds before its sign-in.
    const newest = async () => (await textsIn(tablet, group)).at(-1);
    await expect.poll(newest, SLOW).toBe('hello both');

    const texts = ['hello both'];
    for (const number of [1, 2, 3]) {
      for (const [name, { phone }] of [
        ['phone', dan],
        ['tablet', tablet],
      ] as const) {
        texts.push(`${name} ${number}`);
        await phone.write(group, `${name} ${number}`);
        const last = async () => (await textsIn(eve, group)).at(-1);
        await expect.poll(last, SLOW).toBe(texts.at(-1));
      }
    }
    const place = texts.indexOf('tablet 1');
    const { id = '' } = (await tablet.phone.talk(group)).at(place - texts.length) ?? {};
    await tablet.phone.edit(group, id, 'tablet, at last');
    texts[place] = 'tablet, at last';
    for (const person of [dan, tablet, eve]) {
      const since = async () => (await textsIn(person, group)).slice(-texts.length);
      await expect.poll(since, SLOW).toEqual(texts);
    }
  },
);

test.for(['normal', 'private'] as const)(
  'in a %s group, what somebody deletes stays away',
  async (kind, { network, startPhone }) => {
    const people = await join(startPhone, `fay-${kind}`, `gus-${kind}`);
    const [fay, gus] = people;
    const group = await gather(kind, people);
    // The phones can't fetch from the store yet, so these texts arrive live. After the restart,
    // Gus's phone gets them from the store once more, although he has deleted them.
    let allow = network.refuse('/v1/messages');
    const restart = async (text: string) => {
      await gus.phone.stop();
      allow();
      await fay.phone.write(group, text);
      await gus.phone.start();
      await gus.phone.received(group, text);
    };
    await fay.phone.write(group, 'oops');
    await gus.phone.received(group, 'oops');
    await gus.phone.write(group, 'never mind');
    await fay.phone.received(group, 'never mind');
    for (const text of ['oops', 'never mind']) await gus.phone.deleteText(group, text);
    await restart('one');
    expect(await textsIn(gus, group)).toEqual(['hello 0', 'hello 1', 'one']);

    // The first text after a start is sent only after the group's state was checked, so it can
    // still be deleted.
    await Promise.all([gus.phone.write(group, 'no'), gus.phone.deleteText(group, 'no')]);
    allow = network.refuse('/v1/messages');
    await gus.phone.write(group, 'two');
    await fay.phone.received(group, 'two');
    expect(await textsIn(gus, group)).toEqual(['hello 0', 'hello 1', 'one', 'two']);
    await gus.phone.deleteChat(group);
    await restart('three');
    expect(await textsIn(gus, group)).toEqual(['three']);
  },
);
