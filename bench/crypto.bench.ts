import { bytesToHex } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { ready } from '@/platform/primitives/libsodium';
import {
  generateAccountIk,
  generateSignerKey,
  initRatchet,
  openEnvelope,
  type RatchetSession,
  sealEnvelope,
  signGrant,
} from '@/services/crypto';
import { compare } from './measure.ts';

await ready;

const { ed25519, x25519, xchacha20poly1305, hmacSha256, hkdfSha256, randomBytes } = primitives;
const MESSAGES = 20;

const text = randomBytes(200);
const account = generateAccountIk();
const accountPub = bytesToHex(account.publicKey);
const signer = generateSignerKey();
const grant = signGrant(account, bytesToHex(signer.publicKey), `did:zq:${'0f'.repeat(16)}`);

function session(): { sender: RatchetSession; receiver: RatchetSession } {
  const sk = randomBytes(32);
  const secretKey = randomBytes(32);
  const selfDh = { secretKey, publicKey: x25519.publicKey(secretKey) };
  return {
    sender: initRatchet({ role: 'initiator', sk, peerDhPub: selfDh.publicKey }),
    receiver: initRatchet({ role: 'responder', sk, selfDh }),
  };
}

// The least cryptography that a message needs, to compare the app's code with. `associatedData` is
// as long as in real messages.
const key = randomBytes(32);
const salt = new Uint8Array(32);
const info = randomBytes(9);
const publicKey = x25519.publicKey(key);
const signerKey = ed25519.keyPairFromSeed(key);
const body = { key, nonce: randomBytes(24), associatedData: randomBytes(51) };
const wrap = { key, nonce: randomBytes(24), associatedData: randomBytes(68) };
const sealedText = xchacha20poly1305.seal(text, body);
const sealedKey = xchacha20poly1305.seal(key, wrap);
const signature = ed25519.sign(sealedText, signerKey.privateKey);
const grantSignature = ed25519.sign(randomBytes(113), signerKey.privateKey);

function stepChain(): void {
  hmacSha256(key, Uint8Array.of(1));
  hmacSha256(key, Uint8Array.of(2));
  hkdfSha256(key, { salt, info, length: 56 });
}

function sealBody(): void {
  randomBytes(32);
  randomBytes(24);
  xchacha20poly1305.seal(text, body);
  ed25519.sign(sealedText, signerKey.privateKey);
}

function sealWrap(): void {
  stepChain();
  xchacha20poly1305.seal(key, wrap);
}

function openInTurn(): void {
  ed25519.verify(grantSignature, sealedText.subarray(0, 113), signerKey.publicKey);
  ed25519.verify(signature, sealedText, signerKey.publicKey);
  for (let agreement = 0; agreement < 2; agreement++) {
    hkdfSha256(x25519.sharedSecret(key, publicKey), { salt, info, length: 64 });
  }
  x25519.publicKey(randomBytes(32));
  stepChain();
  xchacha20poly1305.open(sealedKey, wrap);
  xchacha20poly1305.open(sealedText, body);
}

function times(count: number, task: () => void): void {
  for (let done = 0; done < count; done++) task();
}

let { sender: from, receiver: to } = session();

await compare(`seal ${MESSAGES} texts for a device and open them there, in turn`, {
  atMost: 1.3,
  rounds: 60,
  work: () =>
    times(MESSAGES, () => {
      openEnvelope(sealEnvelope(text, [from], signer, grant), to, accountPub);
      [from, to] = [to, from];
    }),
  yardstick: () =>
    times(MESSAGES, () => {
      sealBody();
      sealWrap();
      openInTurn();
    }),
});

const senders = Array.from({ length: 10 }, () => session().sender);

await compare('seal a text for ten devices, against one and the primitives of ten wraps', {
  atMost: 1.1,
  rounds: 60,
  work: () => times(MESSAGES, () => sealEnvelope(text, senders, signer, grant)),
  yardstick: () =>
    times(MESSAGES, () => {
      sealEnvelope(text, senders.slice(0, 1), signer, grant);
      times(10, sealWrap);
    }),
});
