import type { Did } from '@/lib/did';
import { bundlePhone } from '../e2e/headless/bundle-phone.ts';
import { type HeadlessPhone, startPhone } from '../e2e/headless/start-phone.ts';
import { startLocalNetwork } from '../localnet/network.ts';

export interface Person {
  did: Did;
  phone: HeadlessPhone;
}

/** Starts the local network in this process. Each phone runs in a process of its own. */
export async function startPhones() {
  const network = await startLocalNetwork();
  Object.assign(globalThis, { messengerConfig: network.config });
  const program = await bundlePhone();
  const phones: HeadlessPhone[] = [];

  async function start(): Promise<HeadlessPhone> {
    const phone = await startPhone({ program, config: network.config });
    phones.push(phone);
    return phone;
  }
  return {
    network,
    start,

    async join(name: string): Promise<Person> {
      const phone = await start();
      return { phone, did: await phone.create('google', `${name}@example.com`) };
    },

    async stop(): Promise<void> {
      for (const phone of phones) await phone.remove();
      await network.stop();
    },
  };
}

export const textOf = (number: number) => `Text number ${number}, neither long nor short`;

let sent = 0;

/** A person, with the DID or the group's id by which the other side finds the chat. */
type Writer = Pick<Person, 'phone'> & { did: string };

/** Sends a text, and waits until it is stored in the other phone's database. */
export async function deliverText(from: Writer, to: Writer): Promise<void> {
  const text = textOf(sent++);
  const received = to.phone.received(from.did, text);
  await from.phone.write(to.did, text);
  await received;
}

export const pause = (ms: number): Promise<void> => new Promise((wake) => setTimeout(wake, ms));
