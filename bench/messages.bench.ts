import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { keyValue } from '@/platform/key-value';
import { primitives } from '@/platform/primitives';
import { ready } from '@/platform/primitives/libsodium';
import { secureStore } from '@/platform/secure-store';
import { compare } from './measure.ts';
import { deliverText, pause, startPhones, textOf } from './phones.ts';

await ready;
const { upsertConversation, upsertMessage } = await import('@/services/chat/chat-dao');
const { enqueueOutbox } = await import('@/services/chat/outbox-dao');
const { generateAccountIk, generateSignerKey, initRatchet, openEnvelope, sealEnvelope, signGrant } =
  await import('@/services/crypto');
const { deleteAccountDb, openAccountDb } = await import('@/state/db/account-db');

const LISTENED_TO = `did:zq:${'12'.repeat(16)}`;
/** Of a text on the wire, and of a ratchet session. */
const [PAYLOAD_BYTES, SESSION_LENGTH] = [480, 700];

const phones = await startPhones();
const [ann, ben] = [await phones.join('ann'), await phones.join('ben')];
await ben.phone.overhear(LISTENED_TO);
const sealAndOpen = sealer();
const { keep, close } = await storage();
let payloads = 0;

await compare('a text from `send` to the other phone, against the least that it takes', {
  atMost: 2,
  rounds: 60,
  // The receipt of the last text may still be on its way.
  prepare: () => pause(100),
  work: () => deliverText(ann, ben),
  async yardstick() {
    const payload = sealAndOpen(textOf(payloads));
    void ann.phone.publish(LISTENED_TO, payload);
    payloads += 1;
    await ben.phone.heard(payloads, payloads);
    await keep();
  },
});

await close();
await phones.stop();

/** Gives what seals a text and opens it as the other would. The result is as long as the sealed text. */
function sealer() {
  const account = generateAccountIk();
  const signer = generateSignerKey();
  const grant = signGrant(account, bytesToHex(signer.publicKey), LISTENED_TO);
  const [sk, secretKey] = [primitives.randomBytes(32), primitives.randomBytes(32)];
  const selfDh = { secretKey, publicKey: primitives.x25519.publicKey(secretKey) };
  const from = initRatchet({ role: 'initiator', sk, peerDhPub: selfDh.publicKey });
  const to = initRatchet({ role: 'responder', sk, selfDh });
  return (text: string): Uint8Array => {
    openEnvelope(
      sealEnvelope(utf8ToBytes(text), [from], signer, grant),
      to,
      bytesToHex(account.publicKey),
    );
    return primitives.randomBytes(PAYLOAD_BYTES);
  };
}

/** Gives what writes all that the two phones must not lose: texts, keys, numbers and clocks. */
async function storage() {
  const db = await openAccountDb(LISTENED_TO);
  const conversation = { id: 'c', did: '', unread: 0, muted: false, messages: [], hasMore: false };
  await upsertConversation(db, conversation, 0);
  const session = 'a'.repeat(SESSION_LENGTH);
  let count = 0;
  const message = () => {
    count += 1;
    return { id: `${count}`, text: textOf(count), ts: count, fromMe: false };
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
