import { hexToBytes } from '@noble/hashes/utils.js';
import { ready } from '@/platform/primitives/libsodium';
import { rowId } from '@/services/chat/messages/chat-fixture';
import type { SealedEnvelope } from '@/services/crypto';
import { fileMessage } from '../localnet/servers/messages.ts';
import { compare, report, sized, timed } from './measure.ts';
import { deliverText, pause, startPhones, textOf } from './phones.ts';

const PEOPLE = sized(20, 2);
const TEXTS = sized(500, 5);
const WARM_UP = sized(300, 1);
const IDLE_TEXTS = sized(40, 1);
const HOUR_MS = 3_600_000;

await ready;
const phones = await startPhones();
// These modules are imported only now, because they read the network's settings when they load.
const { upsertConversation, upsertMessage } = await import('@/services/chat/chat-dao');
const { frameText, decodeText } = await import('@/services/chat/codecs/payloads');
const { openEnvelope } = await import('@/services/crypto');
const { encodeOutbound } = await import('@/services/relay/outbound-message');
const { devKeysFromSession } = await import('@/services/relay/own-device-keys');
const sessions = await import('@/services/relay/session-crypto');
const { publishTopic } = await import('@/services/relay/topics');
const { did16 } = await import('@/services/e2ee/device-signer');
const { deleteAccountDb, openAccountDb } = await import('@/state/db/account-db');

const [ann, ben] = [await phones.join('ann'), await phones.join('ben')];
// Warms up Ann's phone and the servers, so that the first measured text isn't slower than the last.
for (let text = 0; text < WARM_UP; text++) await deliverText(ann, ben);

const benDevice = await ben.phone.deviceSession();
if (!benDevice) throw new Error('Ben is not signed in');
await ben.phone.stop();
const people = await writeToBen();

const busy: number[] = [];
await compare('10,000 stored texts of 20 people, against opening and storing one by one', {
  atMost: 2,
  rounds: 1,
  async work() {
    await ben.phone.start();
    let isDone = false;
    const fresh = pause(1000).then(() => timeTexts(busy, () => isDone));
    await Promise.all(people.map(({ did }) => ben.phone.received(did, textOf(TEXTS - 1))));
    isDone = true;
    await fresh;
  },
  yardstick: openAndStore,
});
// Ben's phone is measured idle only after the catch-up, when its code has been optimised. Slower
// idle times would make those during the catch-up look too good.
const idle: number[] = [];
await timeTexts(idle, () => idle.length === IDLE_TEXTS);
report('a new text meanwhile, against one for an idle phone', {
  atMost: 2,
  workTimes: busy,
  yardstickTimes: idle,
});
await phones.stop();

async function timeTexts(times: number[], isDone: () => boolean): Promise<void> {
  do {
    times.push(await timed(() => deliverText(ann, ben)));
    await pause(100);
  } while (!isDone());
}

/** Fills the store with texts that people have written to Ben while he was offline. */
async function writeToBen() {
  const crowd = await phones.start();
  const writers = [];
  for (let number = 0; number < PEOPLE; number++) {
    const did = await crowd.create('google', `writer${number}@example.com`);
    const own = await crowd.deviceSession();
    const { accountIkPub } = await crowd.prekeys(did);
    const [bundle] = (await crowd.prekeys(ben.did)).devices;
    if (!own || !bundle) throw new Error('no keys');
    const begun = sessions.initiateSession(devKeysFromSession(own), bundle);
    writers.push({ did, own, accountIkPub, ...begun, sealed: [] as SealedEnvelope[] });
  }
  await crowd.stop();

  const receiver = did16(ben.did);
  const since = Date.now() - HOUR_MS;
  for (let text = 0; text < TEXTS; text++) {
    for (const { did, own, session, init, sealed } of writers) {
      const bundle = sessions.sealBytes(frameText(textOf(text)), [session], own);
      sealed.push(bundle);
      const time = since + text * 1000;
      const payload = encodeOutbound({
        ...{ sender: did16(did), receiver, deviceId: hexToBytes(own.deviceId), seq: text + 1 },
        ...{ hlc: { l: time, c: 0 }, timestamp: time, bundle },
        targets: [{ deviceId: hexToBytes(benDevice?.deviceId ?? ''), init }],
      });
      fileMessage(phones.network.state, Date.now(), publishTopic(ben.did), payload);
    }
  }
  return writers;
}

async function openAndStore(): Promise<void> {
  const db = await openAccountDb(ben.did);
  const keys = benDevice && devKeysFromSession(benDevice);
  if (!keys) return;
  for (const { did, own, accountIkPub, init, sealed } of people) {
    await upsertConversation(
      db,
      { id: did, did, unread: 0, muted: false, messages: [], hasMore: false },
      0,
    );
    const { session } = sessions.respondSession(keys, init);
    for (const [number, envelope] of sealed.entries()) {
      const text = decodeText(openEnvelope(envelope, session, accountIkPub));
      const id = rowId(`${own.deviceId}:${number}`);
      await upsertMessage(db, did, { id, text, ts: number, fromMe: false });
    }
  }
  await deleteAccountDb(ben.did);
}
