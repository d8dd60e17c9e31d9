import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { describe, expect, test } from 'vitest';
import { generateAccountIk, generateSignerKey, signGrant } from './account-keys';
import { buildPreKeyBundle, generateDeviceKeys, signDeviceCert } from './device-keys';
import { openEnvelope, type SealedEnvelope, sealEnvelope } from './envelope';
import { cloneSession, initRatchet, type RatchetSession } from './ratchet';
import { x3dhInitiate, x3dhRespond } from './x3dh';

const DID = 'did:zq:00112233445566778899aabbccddeeff';
const account = generateAccountIk();
const accountPub = bytesToHex(account.publicKey);
const signer = generateSignerKey();
const grant = signGrant(account, bytesToHex(signer.publicKey), DID);

const seal = (text: string, ...sessions: RatchetSession[]) =>
  sealEnvelope(utf8ToBytes(text), sessions, signer, grant);

const open = (envelope: SealedEnvelope, session: RatchetSession) =>
  new TextDecoder().decode(openEnvelope(envelope, session, accountPub));

/** Two devices. The first one has fetched the keys of the second. */
function setUp(): { sender: RatchetSession; receiver: RatchetSession } {
  const keys = generateDeviceKeys(1);
  const bundle = buildPreKeyBundle(keys, signDeviceCert(account, keys, DID));
  const { sk, initMessage } = x3dhInitiate(generateDeviceKeys(0), bundle);
  return {
    sender: initRatchet({ role: 'initiator', sk, peerDhPub: keys.spk.publicKey }),
    receiver: initRatchet({
      role: 'responder',
      sk: x3dhRespond(keys, initMessage).sk,
      selfDh: keys.spk,
    }),
  };
}

test('one envelope opens once on each of its devices', () => {
  const devices = [setUp(), setUp(), setUp()];
  const envelope = seal('你好', ...devices.map(({ sender }) => sender));
  expect(envelope.wraps.map(({ ct }) => ct.length)).toEqual([48, 48, 48]);
  for (const { receiver } of devices) {
    expect(open(envelope, receiver)).toBe('你好');
    expect(() => open(envelope, receiver)).toThrow('本设备在该 bundle 中无可解的 wrap。');
  }
});

test('needs a device that may be written to', () => {
  expect(() => seal('text')).toThrow('数字信封至少需要一台目标设备。');
  expect(() => seal('text', setUp().sender, setUp().receiver)).toThrow('发送链未建立');
});

describe('an altered envelope', () => {
  test.each([
    {
      what: 'grant',
      alter: { grant: signGrant(generateAccountIk(), grant.signerPub, DID) },
      message: 'Grant 未链回该 account-IK。',
    },
    {
      what: 'device in the grant',
      alter: { grant: { ...grant, signerPub: accountPub } },
      message: 'Grant 未链回该 account-IK。',
    },
    { what: 'body', alter: { body: new Uint8Array(20) }, message: '发送方 sig_signer 校验失败。' },
    { what: 'list of wraps', alter: { wraps: [] }, message: '本设备在该 bundle 中无可解的 wrap。' },
  ])("doesn't open, nor touch the session: $what", ({ alter, message }) => {
    const { sender, receiver } = setUp();
    const before = cloneSession(receiver);
    const envelope = seal('text', sender);
    expect(() => open({ ...envelope, ...alter }, receiver)).toThrow(message);
    expect(receiver).toEqual(before);
    expect(open(envelope, receiver)).toBe('text');
  });

  test.each([{ bodyNonce: new Uint8Array(24) }, { senderId: `${DID}0` }])(
    'uses up its wrap when only the body is spoilt: %o',
    (alter) => {
      const { sender, receiver } = setUp();
      const envelope = { ...seal('text', sender), ...alter };
      expect(() => open(envelope, receiver)).toThrow('本设备在该 bundle 中无可解的 wrap。');
      expect(receiver.nr).toBe(1);
    },
  );
});

test('over a network that delays, drops and repeats, whatever arrives opens once', () => {
  const messages = Number(process.env.EXCHANGED_MESSAGES ?? 1000);
  const window = 500;
  const random = seededRandom(1);
  const { sender, receiver } = setUp();
  open(seal('hello', sender), receiver);

  const arrivals = Array.from({ length: messages + window }, (): (() => void)[] => []);
  const sent = new Set<number>();
  const opened: number[] = [];
  for (const [now, due] of arrivals.entries()) {
    if (now < messages) {
      const [from, to] = random() < 0.5 ? [sender, receiver] : [receiver, sender];
      const envelope = seal(`${now}`, from);
      for (let copies = numberOfCopies(random()); copies > 0; copies--) {
        sent.add(now);
        arrivals[now + Math.floor(random() * window)]?.push(() => {
          opened.push(...openOnce(envelope, to));
        });
      }
    }
    for (const arrive of due) arrive();
  }
  expect(opened.sort((a, b) => a - b)).toEqual([...sent]);
});

function openOnce(envelope: SealedEnvelope, session: RatchetSession): number[] {
  try {
    return [Number(open(envelope, session))];
  } catch {
    return [];
  }
}

/** One message in ten is lost, one in ten arrives twice. */
const numberOfCopies = (chance: number) => (chance < 0.1 ? 0 : chance < 0.9 ? 1 : 2);

function seededRandom(seed: number) {
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}
