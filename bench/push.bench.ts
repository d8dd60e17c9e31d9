import { randomBytes } from 'node:crypto';
import { ready } from '@/platform/primitives/libsodium';
import { compare } from './measure.ts';
import { type Person, pause, startPhones } from './phones.ts';

const PEOPLE = 10;

await ready;
const phones = await startPhones();
const { acctTag } = await import('@/services/push/account-tag');
const { messageRefHex } = await import('@/services/wire/message-ref');

const people = [await phones.join('ann'), await phones.join('ben')] as const;
const [few, many] = people;
await few.phone.fillChats(PEOPLE, 50);
await many.phone.fillChats(PEOPLE, 50_000);

/** Sends a push to a process that has only just started, and waits for the notification. */
async function notify({ did, phone }: Person): Promise<void> {
  const ref = messageRefHex({ senderDeviceId: randomBytes(16), senderSeq: 1 });
  const shown = phone.notified(ref);
  phones.network.forgePush(did, {
    v: '1',
    kind: '1',
    acct: acctTag(did),
    ref,
    ts: `${Date.now()}`,
  });
  await shown;
}

await compare('from a push to its notification with 50,000 messages, against 50', {
  atMost: 1.3,
  rounds: 20,
  async prepare() {
    await Promise.all(people.map(({ phone }) => phone.stop()));
    await Promise.all(people.map(({ phone }) => phone.startHidden()));
    // After this pause, the process has finished its own start, which isn't measured.
    await pause(300);
  },
  work: () => notify(many),
  yardstick: () => notify(few),
});

await phones.stop();
