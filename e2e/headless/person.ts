import type { Did } from '@/lib/did';
import type { HeadlessPhone } from './start-phone.ts';

/** A person with a phone. */
export interface Person {
  did: Did;
  phone: HeadlessPhone;
}

type StartPhone = (name: string) => Promise<HeadlessPhone>;

/** Signs people up, each with a phone. Names must be unique in a test file. */
export const join = <const Names extends string[]>(startPhone: StartPhone, ...names: Names) =>
  Promise.all(
    names.map(async (name) => {
      const phone = await startPhone(name);
      return { phone, did: await phone.create('google', `${name}@example.com`) };
    }),
  ) as Promise<{ [Index in keyof Names]: Person }>;

/** Signs somebody who has joined under this name in on another phone. */
export async function joinAgain(startPhone: StartPhone, name: string): Promise<Person> {
  const phone = await startPhone(`${name}-again`);
  const did = await phone.recover('google', `${name}@example.com`);
  if (!did) throw new Error(`${name} has no identity`);
  return { phone, did };
}

/** The conversation as a person's phone shows it, without texts that couldn't be sent. */
export const talkOf = async ({ phone, did }: Person, peer: Person) =>
  (await phone.talk(peer.did))
    .filter(({ status }) => status !== 'failed')
    .map(({ id, fromMe, text }) => ({ id, author: fromMe ? did : peer.did, text }));

export const textsOf = async (person: Person, peer: Person) =>
  (await talkOf(person, peer)).map(({ text }) => text);
