import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { canonicalDid } from '@/lib/did';
import { primitives } from '@/platform/primitives';
import { ready } from '@/platform/primitives/libsodium';
import { keyValue } from '@/platform/storage/key-value';
import { secureStore } from '@/platform/storage/secure-store';
import { chat, rowId } from '@/services/chat/messages/chat-fixture';
import type { RatchetSession, SealedEnvelope } from '@/services/crypto';
import { compare } from './measure.ts';
import { deliverText, pause, startPhones, textOf } from './phones.ts';

await ready;
const { upsertConversation, upsertMessage } = await import('@/services/chat/chat-dao');
const { enqueueOutbox } = await import('@/services/chat/outbox-dao');
const { generateAccountIk, generateSignerKey, initRatchet, openEnvelope, sealEnvelope, signGrant } =
  await import('@/services/crypto');
const { encodeOutbound } = await import('@/services/relay/outbound-message');
const { deleteAccountDb, openAccountDb } = await import('@/state/db/account-db');

const LISTENED_TO = canonicalDid('12'.repeat(16));
/** The length of a stored ratchet session, in characters. */
const SESSION_LENGTH = 700;

const phones = await startPhones();
const [ann, ben] = [await phones.join('ann'), await phones.join('ben')];
await ben.phone.overhear(LISTENED_TO);
const { passText, passReceipt } = ratchets();
const { keep, close } = await storage();
let payloads = 0;
let sealed = passText(textOf(payloads));
let payload: Uint8Array;

await compare('a text from `send` to the other phone, against the least that it takes', {
  atMost: 2,
  rounds: 60,
  prepare() {
    passReceipt();
    payload = onTheWire(sealed, payloads + 1);
    // The phones may still be sending the last text's receipt.
    return pause(100);
  },
  work: () => deliverText(ann, ben),
  async yardstick() {
    sealed = passText(textOf(payloads));
    void ann.phone.publish(LISTENED_TO, payload);
    payloads += 1;
    await ben.phone.heard(payloads, payloads);
    await keep();
  },
});

await close();
await phones.stop();

/**
 * Returns functions that encrypt a text on one side and decrypt it on the other, and the same for
 * the receipt that comes back. After a receipt, the next text begins with new ratchet keys.
 */
function ratchets() {
  const account = generateAccountIk();
  const signer = generateSignerKey();
  const grant = signGrant(account, bytesToHex(signer.publicKey), LISTENED_TO);
  const [sk, secretKey] = [primitives.randomBytes(32), primitives.randomBytes(32)];
  const selfDh = { secretKey, publicKey: primitives.x25519.publicKey(secretKey) };
  const from = initRatchet({ role: 'initiator', sk, peerDhPub: selfDh.publicKey });
  const to = initRatchet({ role: 'responder', sk, selfDh });
  const pass = (text: string, sender: RatchetSession, receiver: RatchetSession) => {
    const envelope = sealEnvelope(utf8ToBytes(text), [sender], signer, grant);
    openEnvelope(envelope, receiver, bytesToHex(account.publicKey));
    return envelope;
  };
  return {
    passText: (text: string) => pass(text, from, to),
    passReceipt: () => pass('delivered', to, from),
  };
}

/** Encodes a complete message, because the relay reads its header before it passes it on. */
function onTheWire(bundle: SealedEnvelope, seq: number): Uint8Array {
  const [sender, receiver] = [new Uint8Array(16).fill(1), new Uint8Array(16).fill(2)];
  const timestamp = Date.now();
  return encodeOutbound({
    ...{ sender, receiver, deviceId: sender, targets: [{ deviceId: receiver }] },
    ...{ seq, hlc: { l: timestamp, c: 0 }, timestamp, bundle },
  });
}

/**
 * `keep` writes everything that two phones must save for a text: the message, keys, numbers and
 * clocks.
 */
async function storage() {
  const db = await openAccountDb(LISTENED_TO);
  await upsertConversation(db, chat({ id: 'c' }), 0);
  const session = 'a'.repeat(SESSION_LENGTH);
  let count = 0;
  const message = () => {
    count += 1;
    return { id: rowId(`${count}`), text: textOf(count), ts: count, fromMe: false };
  };
  return {
    async keep(): Promise<void> {
      const sent = message();
      await upsertMessage(db, 'c', sent);
      await enqueueOutbox(db, { id: sent.id, convId: 'c', payload: sent.text, nextAt: 0 });
      await upsertMessage(db, 'c', message());
      for (const side of ['from', 'to']) {
        await secureStore?.setItem(`bench-session-${side}`, session);
        await keyValue.setItem(`bench-number-${side}`, `${count}`);
        await keyValue.setItem(`bench-clock-${side}`, `${count}`);
      }
    },
    close: () => deleteAccountDb(LISTENED_TO),
  };
}
