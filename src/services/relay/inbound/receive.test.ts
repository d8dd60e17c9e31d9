import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { didHex } from '@/lib/did';
import { generateDeviceKeys, ratchetDecrypt, ratchetEncrypt } from '@/services/crypto';
import type { DecryptorDeps } from '@/services/relay/decryptor-deps';
import { nonceOf } from '@/services/relay/head-nonce';
import { initFromHello } from '@/services/relay/hello-params';
import { devKeysFromSession } from '@/services/relay/own-device-keys';
import { initiateSession, respondSession } from '@/services/relay/session-crypto';
import { sdkBundleToWire, wireBundleToSdk } from '@/services/relay/wire-bundle';
import { bytesToB64 } from '@/services/store/bytes';
import { CALL_MSG_TYPE, MSG_TYPE } from '@/services/wire/message-types';
import {
  type Bundle,
  decodeBundle,
  decodeMessage,
  encodeBundle,
  encodeMessage,
  type Message,
} from '@/services/wire/relay-codec';
import { type ChatPhone, startWorld, type World } from '../../../../localnet/chat-phones';
import type { CertifiedDevices } from './decrypt/certified-devices';
import { handshakeFor } from './decrypt/decrypt-envelope';
import { envelopeFromMessage } from './relay-envelope';

// These tests use real keys, ratchets and databases. Most messages go to Ben, and the tests decide
// what the relay does with them.

let world: World;
let ann: ChatPhone;
let ann2: ChatPhone;
let ben: ChatPhone;
let cem: ChatPhone;
let dea: ChatPhone;

beforeAll(async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  world = await startWorld('ben', 'cem', 'dea', 'ann', 'ann');
  [ben, cem, dea, ann2, ann] = (await Promise.all(world.sessions.map(world.phoneOf))) as [
    ...[ChatPhone, ChatPhone, ChatPhone, ChatPhone, ChatPhone],
  ];
});
afterAll(() => world.network.stop());

beforeEach(async () => {
  // Removes what earlier tests have left. Each test begins with a session between Ann and Ben, and
  // with an empty conversation.
  ben.recovery.rehandshakeAt.clear();
  ben.recovery.rtFrontierFails.clear();
  await ann.write(ben.did, 'hello');
  await ben.pull(ann.did);
  await ben.write(ann.did, 'hi');
  await ann.pull(ben.did);
  for (const { db } of [ann, ann2, ben]) {
    await db.execAsync('DELETE FROM message; DELETE FROM pending_inbound');
  }
});

const writeAll = async (...texts: string[]) => {
  const payloads: Uint8Array[] = [];
  for (const text of texts) payloads.push(await ann.write(ben.did, text));
  return payloads as [Uint8Array, Uint8Array, Uint8Array, Uint8Array];
};

/**
 * Lets a text fail, by default Ann's to Ben, so that the receiver misses one message. Returns the
 * text's sequence number.
 */
async function failToPublish(from = ann, to = ben): Promise<number> {
  let taken = -1;
  const beforePublish = async ({ seq }: { seq: number }) => {
    taken = seq;
  };
  from.publish.mockRejectedValueOnce(new Error('offline'));
  await expect(from.write(to.did, 'lost', { beforePublish })).rejects.toThrow('offline');
  return taken;
}

const seen = () => ben.texts(ann.did);

/** A message that somebody has changed on its way. */
function altered(payload: Uint8Array, change: (message: Message, bundle: Bundle) => void) {
  const message = decodeMessage(payload.slice());
  const bundle = decodeBundle(message.messageContent);
  change(message, bundle);
  return encodeMessage({ ...message, messageContent: encodeBundle(bundle) });
}

const idOf = ({ messageId }: Message) => {
  if (!messageId) throw new Error('a message without an id');
  return messageId;
};

const raiseSeq = (message: Message) => {
  idOf(message).senderSeq += 1;
};

/**
 * Makes the message claim a later position among the messages that its device has sent in a row.
 * The position is the second number after the ratchet key.
 */
const moveOn = ({ wraps }: Bundle) => {
  for (const { wrap } of wraps) {
    const numbers = new DataView(wrap.buffer, wrap.byteOffset + 36);
    numbers.setUint32(0, numbers.getUint32(0) + 1);
  }
};

test('messages come by three roads, in any order, and each is shown once in its place', async () => {
  const [one, two, three, four] = await writeAll('1', '2', '3', '4');
  await ben.hear(three, one, three);
  expect(await seen()).toEqual(['1']);
  await ben.hear(two, two);
  expect(await seen()).toEqual(['1', '2', '3']);
  await ben.pull(ann.did);
  await ben.hear(four, one, two);
  await ben.pull(ann.did);
  expect(await seen()).toEqual(['1', '2', '3', '4']);
  expect(await ben.pending()).toEqual([]);

  // Ann's other phone finds copies of her texts in its chat with Ben.
  await ann2.pull(ben.did);
  expect(await ann2.texts(ben.did)).toEqual(expect.arrayContaining(['1', '2', '3', '4']));
});

test('texts that come at once are saved together, and a call among them by itself', async () => {
  const texts = await writeAll('1', '2', '3');
  const call = await ann.write(ben.did, 'call', { messageType: CALL_MSG_TYPE.INVITE_AUDIO });
  const more = await writeAll('4', '5');
  ben.merge.mockClear();
  ben.journalStore.journalBatch.mockClear();
  await Promise.all([...texts, call, ...more].map((payload) => ben.hear(payload)));
  const saved = ben.journalStore.journalBatch.mock.calls.map(([items]) => items.length);
  expect(saved).toEqual([1, 2, 1, 2]);
  expect(mergedTexts().filter((text) => text !== 'call')).toEqual(['1', '2', '3', '4', '5']);
  expect(await ben.pending()).toEqual([]);
});

test('if texts that came at once could not be saved, they are soon pulled', async () => {
  const texts = await writeAll('1', '2', '3');
  const { journalBatch } = ben.journalStore;
  journalBatch.mockImplementationOnce(async () => {
    journalBatch.mockRejectedValueOnce(new Error('disk full'));
  });
  ben.catchUp.mockClear();
  await Promise.all(texts.map((payload) => ben.hear(payload)));
  expect(await seen()).toEqual(['1']);
  expect(ben.catchUp).toHaveBeenCalledWith(ann.did);
  await ben.pull(ann.did);
  expect(await seen()).toEqual(['1', '2', '3']);
});

test('what the devices of one person send at once is merged in the order in which it came', async () => {
  await ben.hear(await ann2.write(ben.did, 'hello'));
  const payloads: Uint8Array[] = [];
  for (const [index, phone] of [ann, ann2, ann, ann2].entries()) {
    payloads.push(await phone.write(ben.did, `${index}`, { messageType: MSG_TYPE.REACTION }));
  }
  ben.merge.mockClear();
  await Promise.all(payloads.map((payload) => ben.hear(payload)));
  expect(mergedTexts()).toEqual(['0', '1', '2', '3']);
});

const mergedTexts = () =>
  ben.merge.mock.calls.map(([{ plaintext }]) => new TextDecoder().decode(plaintext ?? undefined));

test('a page lets urgent work have the lock, but comes to an end however much there is', async () => {
  const texts = ['1', '2', '3', '4', '5', '6'];
  await writeAll(...texts);
  ben.merge.mockClear();
  const savedBefore: number[] = [];
  const urgent = async () => void savedBefore.push((await ben.pending()).length);
  const log = vi.mocked(console.log).mockImplementation((line) => {
    if (line === '[decrypt] ✓') void world.modules.withSessionLock(urgent, { priority: 'high' });
  });
  await ben.pull(ann.did).finally(() => log.mockReturnValue());
  expect(savedBefore.slice(0, 4)).toEqual([1, 2, 3, 6]);
  expect(mergedTexts()).toEqual(texts);
  expect(await ben.pending()).toEqual([]);
});

test('a page that fails after it gave way shows what it saved, and the rest comes again', async () => {
  await writeAll('1', '2', '3');
  ben.merge.mockClear();
  const fillDisk = async () =>
    void ben.journalStore.journalBatch.mockRejectedValueOnce(new Error('full'));
  const log = vi.mocked(console.log).mockImplementation((line) => {
    if (line !== '[decrypt] ✓') return;
    log.mockReturnValue();
    void world.modules.withSessionLock(fillDisk, { priority: 'high' });
  });
  await ben.pull(ann.did);
  expect(mergedTexts()).toEqual(['1']);
  await ben.pull(ann.did);
  expect(mergedTexts()).toEqual(['1', '2', '3']);
  expect(await ben.pending()).toEqual([]);
});

test('what comes live while a page of its sender is merged waits for that page', async () => {
  await writeAll('1', '2');
  ben.merge.mockClear();
  let heard: Promise<void> | undefined;
  ben.merge.mockImplementationOnce(async () => {
    heard = ben.hear(...(await writeAll('3')));
    await expect.poll(ben.pending).toHaveLength(3);
  });
  await ben.pull(ann.did);
  await heard;
  expect(mergedTexts()).toEqual(['1', '2', '3']);
});

test('a message that was never published holds up the others only until the next pull', async () => {
  await failToPublish();
  await ben.hear(...(await writeAll('next')));
  expect(await seen()).toEqual([]);
  expect(ben.catchUp).toHaveBeenLastCalledWith(ann.did);
  await ben.pull(ann.did);
  expect(await seen()).toEqual(['next']);
});

test('a receipt waits for one that was lost only until the next pull, too', async () => {
  const receipt = { messageType: MSG_TYPE.READ };
  let payload = new Uint8Array();
  ann.publish
    .mockImplementationOnce(async () => {})
    .mockImplementationOnce(async (_topic, published) => {
      payload = published.slice();
    });
  for (const text of ['lost', 'read']) await ann.write(ben.did, text, receipt);
  ben.merge.mockClear();
  await ben.hear(payload);
  expect(ben.merge).not.toHaveBeenCalled();
  expect(ben.catchUp).toHaveBeenLastCalledWith(ann.did);
  await ben.pull(ann.did);
  expect(ben.merge).toHaveBeenCalledOnce();
  expect(ben.merge.mock.lastCall?.[0]).toMatchObject(receipt);
});

test.each<[string, (payload: Uint8Array) => Uint8Array]>([
  ['cut off', (payload) => payload.slice(0, -9)],
  ['no message at all', () => new Uint8Array([1, 2, 3])],
  ['signed by somebody else', (payload) => altered(payload, (_, b) => void b.sigSigner.fill(7))],
  ['unsigned', (payload) => altered(payload, (_, bundle) => void delete bundle.grant)],
  [
    'in the name of another',
    (payload) => altered(payload, (message) => message.sender.set(hexToBytes(didHex(cem.did)))),
  ],
])('junk that is %s leaves no trace, and the true message opens', async (_, spoil) => {
  const [payload] = await writeAll('true');
  ben.sendReceipt.mockClear();
  await ben.hear(spoil(payload));
  expect(ben.sendReceipt).not.toHaveBeenCalled();
  expect(await ben.pending()).toEqual([]);
  await ben.hear(payload);
  expect(await seen()).toEqual(['true']);
  expect(await ben.texts(cem.did)).toEqual([]);
});

test('a repeat under another number is not shown again, and keeps no place of others', async () => {
  const [one, two] = await writeAll('1', '2');
  await ben.hear(one, altered(one, raiseSeq));
  await ben.hear(
    altered(one, (message, bundle) => {
      raiseSeq(message);
      moveOn(bundle);
    }),
  );
  expect(await seen()).toEqual(['1']);
  await ben.hear(two);
  expect(await seen()).toEqual(['1', '2']);
});

test.each<[string, (message: Message, bundle: Bundle) => void]>([
  ['as it is', () => {}],
  [
    'under another number',
    (message, bundle) => {
      raiseSeq(message);
      message.receiver.set(hexToBytes(didHex(ben.did)));
      bundle.bodyNonce = nonceOf(envelopeFromMessage(message));
    },
  ],
])('who got a message of a device that is gone cannot pass it on %s', async (_, change) => {
  const payload = await ann.write(cem.did, 'for Cem only');
  const { helloParams, ...message } = decodeMessage(payload);
  const sealed = wireBundleToSdk(decodeBundle(message.messageContent), cem.session.deviceId);
  const cemKeys = devKeysFromSession(cem.session);
  const { session } = respondSession(cemKeys, initFromHello(helloParams ?? {}));
  const [wrap] = sealed.wraps;
  if (!wrap) throw new Error('nothing for Cem');
  const contentKey = ratchetDecrypt(session, wrap.header, wrap.ct);

  const { devices } = await world.modules.getPrekeyBundle(ben.did);
  const [bundle] = devices;
  if (!bundle) throw new Error('Ben has no device');
  const begun = initiateSession(cemKeys, bundle);
  const wraps = [ratchetEncrypt(begun.session, contentKey)];
  const target = { deviceId: hexToBytes(ben.session.deviceId), init: begun.init };
  const messageContent = encodeBundle(sdkBundleToWire({ ...sealed, wraps }, [target]));
  const known = vi.spyOn(ben.deps?.devices as CertifiedDevices, 'ikOf').mockReturnValue(undefined);
  await ben.hear(altered(encodeMessage({ ...message, messageContent }), change));
  known.mockRestore();
  expect(await seen()).toEqual([]);
});

test.each<[string, (message: Message) => void]>([
  ['to somebody else', ({ receiver }) => receiver.set(hexToBytes(didHex(cem.did)))],
  [
    'as a reaction',
    (message) => {
      message.messageType = MSG_TYPE.REACTION;
    },
  ],
  ['under another number', raiseSeq],
  [
    'at another time',
    ({ hlc }) => {
      if (hlc) hlc.physicalTime += 60_000;
    },
  ],
])('a text that a stranger publishes again %s stays what it was', async (_, change) => {
  await writeAll('before');
  await Promise.all([ben.pull(ann.did), ann2.pull(ben.did)]);
  const [payload] = await writeAll('true');
  const truth = envelopeFromMessage(decodeMessage(payload));
  const withItsNonce = altered(payload, (message, bundle) => {
    change(message);
    bundle.bodyNonce = nonceOf(envelopeFromMessage(message));
  });
  for (const phone of [ben, ann2]) {
    phone.merge.mockClear();
    await phone.hear(altered(payload, change));
    expect(await phone.pending()).toEqual([]);
    await phone.hear(withItsNonce, payload);
    const shown = phone.merge.mock.calls.flatMap(([message]) => (message.plaintext ? message : []));
    const { receiver, messageType, seq, hlc } = truth;
    expect(shown).toMatchObject([{ receiver, messageType, seq, hlc }]);
  }
});

test('of one message nobody can make more in the name of its author', async () => {
  const [payload] = await writeAll('true');
  await ben.hear(payload);
  ben.sendReceipt.mockClear();
  for (let copy = 1; copy <= 3; copy += 1) {
    const change = (message: Message, bundle: Bundle) => {
      idOf(message).senderSeq += copy;
      bundle.bodyNonce = nonceOf(envelopeFromMessage(message));
    };
    await ben.hear(altered(payload, change));
  }
  expect(ben.sendReceipt).not.toHaveBeenCalled();
  expect(await ben.pending()).toEqual([]);
});

test('a false message that comes again and again breaks no session', async () => {
  const [payload] = await writeAll('true');
  const changes = await ben.sessionChanges(ann);
  for (let copy = 1; copy <= 3; copy += 1) {
    const change = (message: Message, bundle: Bundle) => {
      raiseSeq(message);
      bundle.bodyNonce = nonceOf(envelopeFromMessage(message));
      for (const { wrap } of bundle.wraps) wrap[0] = copy;
    };
    await ben.hear(altered(payload, change));
  }
  expect(await ben.sessionChanges(ann)).toBe(changes);
  await ben.hear(payload);
  expect(await seen()).toEqual(['true']);
});

test('a sender that draws its nonces at random is understood', async () => {
  const [payload] = await writeAll('bound');
  const sealed: Uint8Array[] = [];
  const envelopeSink = (bundle: Uint8Array) => void sealed.push(bundle);
  await ann.write(ben.did, 'random', { envelopeSink });
  const [messageContent = new Uint8Array()] = sealed;
  const message = decodeMessage(payload.slice());
  raiseSeq(message);
  await ben.hear(payload, encodeMessage({ ...message, messageContent }));
  expect(await seen()).toEqual(['bound', 'random']);
});

/**
 * Ann and Ben take turns until Ben's phone has forgotten which of her older messages it has
 * received. Then Ben's app restarts.
 */
async function talkLongAndRestart(): Promise<void> {
  for (let turn = 0; turn < 10; turn += 1) {
    await ann.hear(await ben.write(ann.did, 'and?'));
    await ben.hear(...(await writeAll('more')));
  }
  world.modules.resetInboundGate();
  ben.merge.mockClear();
}

test('of a long talk that came live, a pull takes only what was missed', async () => {
  await writeAll('pulled');
  await ben.pull(ann.did);
  const [heard] = await writeAll('heard', 'missed');
  await ben.hear(heard);
  await talkLongAndRestart();
  await ben.db.execAsync('DELETE FROM message');
  const later = Array.from({ length: 50 }, (_, number) => `later ${number}`);
  await writeAll(...later);
  await ben.pull(ann.did);
  expect(mergedTexts()).toEqual(['missed', ...later]);
  expect(await ben.pending()).toEqual([]);
});

test('a text that is sent again under an old number is no repeat, and keeps its turn', async () => {
  const reuseSeq = await failToPublish();
  await writeAll('pulled');
  await ben.pull(ann.did);
  await talkLongAndRestart();
  await ann.hear(await ben.write(ann.did, 'and?'));
  await ben.hear(await ann.write(ben.did, 'again', { reuseSeq }), ...(await writeAll('next')));
  expect(mergedTexts()).toEqual(['again', 'next']);
});

test.each<[string, (reuseSeq: number) => Promise<Uint8Array>]>([
  ['that is sent again', (reuseSeq) => ann.write(ben.did, 'again', { reuseSeq })],
  [
    'from a clock that was set back',
    async () =>
      altered(await ann.write(ben.did, 'new'), (message) => {
        message.timestamp -= 600_000;
      }),
  ],
])('a text %s is not dropped as a repeat when it does not open', async (_, write) => {
  const reuseSeq = await failToPublish();
  await writeAll('pulled');
  await ben.pull(ann.did);
  await talkLongAndRestart();
  await ann.hear(await ben.write(ann.did, 'and?'));
  const payload = await write(reuseSeq);
  const copy = new Map(world.secure);
  await ben.dropSession(ann);
  await ben.hear(payload);
  world.restore(copy);
  expect(await ben.pending()).toEqual([{ reason: 'no-session', tries: 0 }]);
});

test('what came live behind a gap that was given up is not taken again after a restart', async () => {
  await failToPublish();
  await writeAll('pulled');
  await ben.pull(ann.did);
  await ben.hear(...(await writeAll('deleted')));
  await ben.db.execAsync('DELETE FROM message');
  world.modules.resetInboundGate();
  await ben.pull(ann.did);
  expect(await ben.pending()).toEqual([]);
});

test('a pull gets past a message that was never published, however many follow it', async () => {
  await failToPublish();
  const later = Array.from({ length: 60 }, (_, number) => `later ${number}`);
  await writeAll(...later);
  await ben.pull(ann.did);
  expect(await seen()).toEqual(later);
});

test('a call rings before the messages that it overtook, and only once', async () => {
  const texts = await writeAll('1', '2');
  const call = await ann.write(ben.did, 'call', { messageType: CALL_MSG_TYPE.INVITE_AUDIO });
  await ben.hear(call, call);
  expect(await seen()).toEqual(['call']);
  await ben.hear(...texts);
  await ben.pull(ann.did);
  expect(await seen()).toEqual(['1', '2', 'call']);
});

test('a message that a call overtook is shown, even after the talk has gone on', async () => {
  const [late] = await writeAll('late');
  await ben.hear(await ann.write(ben.did, 'call', { messageType: CALL_MSG_TYPE.INVITE_AUDIO }));
  await ann.hear(await ben.write(ann.did, 'answer'));
  await ben.hear(...(await writeAll('next')), late);
  expect(await seen()).toEqual(['late', 'call', 'next']);
});

test('a false account key of a sender costs nobody the first message', async () => {
  const accountIkPub = bytesToB64(new Uint8Array(32).fill(5));
  const end = world.network.lie('/v1/users/account-ik', (reply) => ({ ...reply, accountIkPub }));
  await ben.hear(await dea.write(ben.did, 'very first'));
  await ben.pull(dea.did);
  expect(await ben.pending()).toMatchObject([{ reason: 'unproven' }]);
  end();
  await ben.pull(dea.did);
  expect(await ben.texts(dea.did)).toEqual(['very first']);
  expect(await ben.pending()).toEqual([]);
  // `doubtAccountIk` keeps Dea's account key, because this key has verified a message from her.
  expect(ben.deps?.doubtAccountIk(didHex(dea.did))).toBe(false);
});

test('a first message opens once the keys of its sender can be looked up, even after weeks', async () => {
  const payload = await cem.write(ben.did, 'first');
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  const known = vi.spyOn(ben.deps as DecryptorDeps, 'knownAccountIk').mockReturnValue(undefined);
  await ben.hear(payload);
  known.mockRestore();
  vi.stubGlobal('fetch', fetch);
  expect(await ben.pending()).toEqual([{ reason: 'no-ik', tries: 0 }]);
  await ben.dropSession(cem);
  await ben.db.runAsync('UPDATE pending_inbound SET first_seen = 0');
  await ben.pull(cem.did);
  expect(await ben.texts(cem.did)).toEqual(['first']);
  expect(await ben.pending()).toEqual([]);
});

test('a text that failed before the first one comes when it is sent again, even if keys were late', async () => {
  const reuseSeq = await failToPublish(dea, ann2);
  await dea.write(ann2.did, 'first');
  const known = vi.spyOn(ann2.deps as DecryptorDeps, 'knownAccountIk').mockReturnValue(undefined);
  await ann2.pull(dea.did);
  known.mockRestore();
  await ann2.pull(dea.did);
  world.modules.resetInboundGate();
  await dea.write(ann2.did, 'again', { reuseSeq });
  await ann2.pull(dea.did);
  expect(await ann2.texts(dea.did)).toEqual(['first', 'again']);
});

test('a first message opens with the signed prekey from before', async () => {
  const { session } = cem;
  const { spk } = generateDeviceKeys(0);
  const rotated = {
    ...session,
    spkSk: bytesToHex(spk.secretKey),
    spkPub: bytesToHex(spk.publicKey),
    spareSpks: [{ sk: session.spkSk, pub: session.spkPub }],
  };
  const cemLater = await world.phoneOf(rotated);
  await ann.write(cem.did, 'first');
  await cemLater.pull(ann.did);
  expect(await cemLater.texts(ann.did)).toContain('first');
});

test('two that write to each other at once understand each other from then on', async () => {
  const first = [await ann2.write(cem.did, 'a1'), await cem.write(ann2.did, 'c1')] as const;
  const second = [await ann2.write(cem.did, 'a2'), await cem.write(ann2.did, 'c2')] as const;
  await cem.hear(first[0]);
  await ann2.hear(first[1], second[1]);
  await cem.hear(second[0], await ann2.write(cem.did, 'a3'));
  await ann2.hear(await cem.write(ann2.did, 'c3'));
  expect(await cem.texts(ann2.did)).toEqual(expect.arrayContaining(['a1', 'a2', 'a3']));
  expect(await ann2.texts(cem.did)).toEqual(['c1', 'c2', 'c3']);
  // Cem and Ann have each begun a session. Only one of them has changed to the other's session.
  const changes = [await cem.sessionChanges(ann2), await ann2.sessionChanges(cem)];
  expect(changes.sort()).toEqual([0, 1]);
});

/** Ann and Ben. The first is the one whose session is kept if both begin one at once. */
const bySession = () => (ann.did < ben.did ? ([ann, ben] as const) : ([ben, ann] as const));

test('when each waits for an answer in a session of its own, both come together again', async () => {
  const [first, second] = bySession();
  await first.dropSession(second);
  await second.hear(await first.write(second.did, 'begun'));
  second.on();
  await world.modules.retireSession(didHex(first.did), first.session.deviceId, Date.now());
  await first.hear(await second.write(first.did, 'begun, too'));
  await second.hear(await first.write(second.did, 'and?'));
  await first.hear(await second.write(first.did, 'answer'));
  const heard = envelopeFromMessage(decodeMessage(await first.write(second.did, 'heard')));
  expect(handshakeFor(heard, second.session.deviceId)).toBeUndefined();
});

test('somebody whose prekeys come from an old copy can be written to, once they have begun twice', async () => {
  const [first, second] = bySession();
  const deps = second.deps as DecryptorDeps;
  const former = { ...deps.selfDevKeys, spk: generateDeviceKeys(0).spk };
  const keys = vi.spyOn(deps, 'selfDevKeys', 'get').mockReturnValue(former);
  await first.dropSession(second);
  await second.hear(await first.write(second.did, 'lost'));
  for (const text of ['once', 'twice']) {
    await second.dropSession(first);
    await first.hear(await second.write(first.did, text));
  }
  await second.hear(await first.write(second.did, 'understood'));
  keys.mockRestore();
  expect(await second.texts(first.did)).toEqual(['understood']);
});

test('while the phone is locked, messages wait', async () => {
  const [one] = await writeAll('1');
  world.isLocked = true;
  await ben.hear(one);
  world.isLocked = false;
  expect(await ben.pending()).toEqual([{ reason: 'storage', tries: 0 }]);
  await ben.hear(...(await writeAll('2')));
  await ben.pull(ann.did);
  expect(await seen()).toEqual(['1', '2']);
});

test('a phone that ends between two steps of receiving loses nothing', async () => {
  const [one, two] = await writeAll('1', '2');
  ben.journalStore.journalBatch.mockRejectedValueOnce(new Error('disk full'));
  await ben.hear(one);
  expect(await seen()).toEqual([]);

  // The journal is written, but then the app is killed before the session and the message are
  // saved. `before` brings back the session's old state.
  const before = new Map(world.secure);
  ben.merge.mockRejectedValueOnce(new Error('killed'));
  await ben.hear(one);
  world.restore(before);
  await ben.hear(two);
  expect(await seen()).toEqual(['2']);
  await ben.pull(ann.did);
  expect(await seen()).toEqual(['1', '2']);
  expect(await ben.pending()).toEqual([]);
});

/**
 * Ben's phone receives messages, but the app is killed before it has saved which ones it has
 * decrypted.
 */
async function hearAndEnd(...payloads: Uint8Array[]): Promise<void> {
  const { kv, modules } = world;
  const noted = [...kv].filter(([key]) => key.includes(`.${ben.session.ikPub.slice(0, 16)}.`));
  await ben.hear(...payloads);
  for (const [key, value] of noted) kv.set(key, value);
  modules.resetInboundGate();
}

test('a phone that ends before it has noted what it opened goes on with the same session', async () => {
  const { modules } = world;
  const place = [didHex(ann.did), ann.session.deviceId] as const;
  ben.on();
  const before = await modules.loadSession(...place);
  await hearAndEnd(...(await writeAll('1')));
  await ann.hear(await ben.write(ann.did, 'received'));
  // Simulates an interrupted save, which leaves an older copy of the session among the retired
  // ones.
  const copy = { gen: 0, at: Date.now(), s: before as NonNullable<typeof before> };
  ben.on();
  await modules.saveArchive(...place, { entries: [copy] });

  await ben.pull(ann.did);
  await ann.hear(await ben.write(ann.did, 'understood'));
  expect(await ann.texts(ben.did)).toEqual(expect.arrayContaining(['received', 'understood']));
});

test('a phone that ends before it has saved a new session answers in that one all the same', async () => {
  await ann.dropSession(ben);
  vi.spyOn(ben.deps as DecryptorDeps, 'saveSession').mockRejectedValueOnce(new Error('killed'));
  await hearAndEnd(...(await writeAll('anew')));
  await ben.pull(ann.did);
  await ann.hear(await ben.write(ann.did, 'understood'));
  expect(await ann.texts(ben.did)).toEqual(['understood']);
});

test('who signs in while a message comes in keeps their own sessions', async () => {
  await ann.write(cem.did, 'hello');
  await cem.pull(ann.did);
  const sessionsOf = ({ session }: ChatPhone) =>
    [...world.secure].filter(([key]) => key.includes(`.${session.ikPub.slice(0, 16)}.`));
  const before = sessionsOf(cem);
  const [one, two] = await writeAll('1', '2');
  ben.journalStore.journalBatch.mockImplementationOnce(async () =>
    world.modules.setLocalSessionTag(cem.session.ikPub),
  );
  await ben.hear(one);
  expect(sessionsOf(cem)).toEqual(before);
  await ben.hear(two);
  expect(await seen()).toEqual(['1', '2']);
});

test('while the store of a sender does not answer, everybody else can be written to', async () => {
  const fromStranger = await cem.write(ben.did, 'hello');
  const deps = ben.deps as DecryptorDeps;
  const asked = vi
    .spyOn(deps, 'getPeerAccountIk')
    .mockRejectedValueOnce(new Error('late'))
    .mockReturnValue(new Promise(() => {}));
  const known = vi.spyOn(deps, 'knownAccountIk').mockReturnValue(undefined);
  const heard = ben.hear(fromStranger);
  await expect.poll(() => asked.mock.calls.length).toBeGreaterThan(0);
  await ben.write(ann.did, 'I am here');
  await heard;
  for (const spy of [asked, known]) spy.mockRestore();
  expect(await ben.pending()).toEqual([{ reason: 'no-ik', tries: 0 }]);
});

test("when the receiver's session comes from an old copy, both begin a new one", async () => {
  const copy = new Map(world.secure);
  for (let turn = 0; turn < 2; turn += 1) {
    await ben.hear(await ann.write(ben.did, 'before'));
    await ann.hear(await ben.write(ann.did, 'answer'));
  }
  world.restore(copy, ben.session);
  const { length } = ben.publish.mock.calls;
  await ben.hear(...(await writeAll('1', '2')));
  await expect.poll(() => ben.publish.mock.calls.length).toBe(length + 1);
  await ben.pull(ann.did);
  expect(await ben.pending()).toEqual(Array(2).fill({ reason: 'crypto', tries: 1 }));

  await ann.hear(ben.lastPublished());
  await ben.hear(...(await writeAll('3')));
  expect(await seen()).toEqual(['before', 'before', '3']);
  expect(ben.unreadable.size).toBe(0);
  // Pretends that one of the two messages belongs to a deleted session, whose number is in `gen`.
  // Only a few old sessions are kept.
  await ben.db.execAsync('UPDATE pending_inbound SET gen = 1000 WHERE seq % 2');
  await ben.pull(ann.did);
  expect(ben.unreadable.size).toBe(2);
});

test("when the sender's session comes from an old copy, its messages don't pass for repeats", async () => {
  const copy = new Map(world.secure);
  await ben.hear(...(await writeAll('1', '2', '3')));
  world.restore(copy, ann.session);
  const { length } = ben.publish.mock.calls;
  await ben.hear(...(await writeAll('4', '5')));
  expect((await ben.pending()).map(({ reason }) => reason)).toEqual(['crypto', 'crypto']);
  await expect.poll(() => ben.publish.mock.calls.length).toBe(length + 1);
  await ann.hear(ben.lastPublished());
  await ben.hear(...(await writeAll('6')));
  expect(await seen()).toEqual(['1', '2', '3', '6']);
});

test('a phone that was off for weeks reads on, and begins anew if even that fails', async () => {
  ann2.recovery.rehandshakeAt.clear();
  await writeAll('before');
  await ben.pull(ann.did);
  const { loadSession, saveSession } = world.modules;
  /** Uses up keys, as if the store had deleted so many of Ann's messages to the other phone. */
  const skip = async (count: number, { did, session: { deviceId } }: ChatPhone) => {
    ann.on();
    const session = await loadSession(didHex(did), deviceId);
    if (!session) throw new Error('no session with the other phone');
    for (let n = 0; n < count; n += 1) ratchetEncrypt(session, new Uint8Array());
    await saveSession(didHex(did), deviceId, session);
  };
  for (const phone of [ann2, ben]) await skip(1500, phone);
  const [kept] = await writeAll('after weeks');
  await ann2.pull(ben.did);
  expect(await ann2.texts(ben.did)).toContain('after weeks');

  // Ben writes before he reads, so Ann's answer comes before what the store has kept.
  await ben.write(ann.did, 'back again');
  await ann.pull(ben.did);
  await ben.hear(...(await writeAll('at last')));
  await ben.pull(ann.did);
  expect(await seen()).toEqual(['before', 'after weeks', 'at last']);

  // After a restart, a text that comes again doesn't make Ben calculate the missing keys once more.
  world.modules.resetInboundGate();
  const { primitives } = await import('@/platform/primitives');
  const calculate = vi.spyOn(primitives, 'hmacSha256');
  await ben.hear(kept);
  expect(calculate.mock.calls.length).toBeLessThan(1000);
  calculate.mockRestore();

  await skip(10_001, ann2);
  await writeAll('lost');
  await ann2.pull(ben.did);
  const { length } = ann2.publish.mock.calls;
  await ann2.hear(...(await writeAll('lost', 'lost')));
  await expect.poll(() => ann2.publish.mock.calls.length).toBe(length + 1);
  await ann.hear(ann2.lastPublished());
  await ann2.hear(...(await writeAll('anew')));
  expect(await ann2.texts(ben.did)).toContain('anew');
});

test('what somebody wrote first from a device that is gone by now can be read', async () => {
  await ben.dropSession(ann);
  await ann.dropSession(ben);
  const known = vi.spyOn(ben.deps?.devices as CertifiedDevices, 'ikOf').mockReturnValue(undefined);
  await writeAll('from my old phone');
  await ben.pull(ann.did);
  known.mockRestore();
  expect(await seen()).toEqual(['from my old phone']);
});

test('nobody writes under the id of somebody else’s device', async () => {
  await cem.dropSession(ben);
  const payload = await cem.write(ben.did, 'in the place of Ann’s next');
  const pose = (message: Message) => {
    idOf(message).senderDeviceId = hexToBytes(ann.session.deviceId);
  };
  await ben.hear(altered(payload, pose));
  expect(await ben.texts(cem.did)).toEqual([]);
  await ben.hear(payload);
  expect(await ben.texts(cem.did)).toEqual(['in the place of Ann’s next']);
});

test('a first message that was deleted does not come back when somebody publishes it again', async () => {
  const first = await cem.write(ann2.did, 'deleted');
  await ann2.hear(first);
  expect(await ann2.texts(cem.did)).toContain('deleted');
  await cem.dropSession(ann2);
  for (let turn = 0; turn < 10; turn += 1) {
    await ann2.hear(await cem.write(ann2.did, 'later'));
    await cem.hear(await ann2.write(cem.did, 'and?'));
  }
  await ann2.db.execAsync('DELETE FROM message');

  world.modules.resetInboundGate();
  const later = Date.now() + 30 * 24 * 60 * 60_000;
  const now = vi.spyOn(ann2.deps as DecryptorDeps, 'now').mockReturnValue(later);
  await ann2.hear(first);
  now.mockRestore();
  expect(await ann2.texts(cem.did)).toEqual([]);
  expect(await ann2.pending()).toEqual([]);
});

test('invented people whose messages a store has put into a chat are not looked up', async () => {
  await writeAll('hello');
  const nobody = bytesToB64(new Uint8Array(16).fill(7));
  const endLie = world.network.lie('/v1/messages', ({ messages, ...reply }) => ({
    ...reply,
    messages: (messages as object[]).map((message) => ({ ...message, sender: nobody })),
  }));
  const lookUps: string[] = [];
  const endWatch = world.network.watch('/v1/users/account-ik', (body) => lookUps.push(body));
  await ben.pull(ann.did);
  endLie();
  endWatch();
  expect(lookUps).toEqual([]);
});
