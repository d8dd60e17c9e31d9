import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { configureMessageDeps } from '@/core/message-deps';
import { canonicalDid, type Did, didHex } from '@/lib/did';
import {
  generateAccountIk,
  generateDeviceKeys,
  generateSignerKey,
  type KeyPair,
  signDeviceCert,
  signGrant,
  signPayload,
} from '@/services/crypto';
import { thresholdEphSig } from '@/services/crypto/threshold';
import { createDeviceSession, type DeviceSession } from '@/services/e2ee/create-device-session';
import { setUp as memoryPhone } from '@/services/e2ee/device-session-fixture';
import { did16 } from '@/services/e2ee/device-signer';
import { thresholdIndexOidc } from '@/services/identity/account-seed';
import { hlcEncode10, sessionAddr } from '@/services/relay/addresses';
import { getPrekeyBundle } from '@/services/relay/prekey-bundle';
import { listStrangers } from '@/services/relay/sync/stranger-list';
import { MSG_TYPE } from '@/services/wire/message-types';
import { encodeBundle, encodeMessage } from '@/services/wire/relay-codec';
import { type LocalNetwork, startLocalNetwork } from '../../../localnet/network';
import { fileMessage } from '../../../localnet/servers/messages';
import { signIn } from '../../../localnet/test-phone';
import * as store from './account-calls';
import { bytesToB64, concatU8, decToBytesBE, hexToB64, u64BE, utf8 } from './bytes';
import { batchGetPresence, getPresence, putPresence } from './presence-calls';
import { encodeCursor, listReactions, parsePulled, pullMessages } from './stored-messages';

// These tests send the real requests to the servers of the local network, which refuse what real
// servers would refuse.

let network: LocalNetwork;
let ann: Awaited<ReturnType<typeof register>>;
let ben: Awaited<ReturnType<typeof register>>;
/** The keys of Ann's device, which sign the requests. */
let active: DeviceSession;

beforeAll(async () => {
  network = await startLocalNetwork();
  configureBuild(network.config);
  const kv = new Map<string, unknown>();
  configureMessageDeps({
    kv: {
      get: async (key) => kv.get(key) ?? null,
      set: async (key, value) => void kv.set(key, value),
      remove: async (key) => void kv.delete(key),
      keysWithPrefix: async () => [],
      removeMany: async () => {},
    },
    deviceSession: {
      loadDeviceSession: async () => active,
      subscribeDeviceSessionSaved: () => () => {},
    },
  });
  ann = await register('ann@example.com');
  ben = await register('ben@example.com');
  active = ann.session;
});
afterAll(() => network.stop());

async function register(address: string) {
  const { proof, public_signals: signals, ...signedIn } = await signIn(network, address);
  const did = canonicalDid(signals.did);
  const accountIk = generateAccountIk();
  const first = createDevice(accountIk, did);
  const { registeredAt } = await store.storeRegisterDID(did, {
    groth16Proof: btoa(JSON.stringify(proof)),
    publicSignals: {
      nonce: signals.nonce,
      accountSeed: signals.account_seed,
      audHash: signals.aud_hash,
      issHash: signals.iss_hash,
      pubkeyHash: signals.pubkey_hash,
      ephPkHi: signals.eph_pk_hi,
      ephPkLo: signals.eph_pk_lo,
      maxEpoch: `${signals.max_epoch}`,
    },
    accountIkPub: bytesToB64(accountIk.publicKey),
    firstDevice: first.record,
  });
  return { did, accountIk, registeredAt, signedIn, ...first };
}

function createDevice(accountIk: KeyPair, did: Did) {
  const keys = generateDeviceKeys(2);
  const signer = generateSignerKey();
  const signerPub = bytesToHex(signer.publicKey);
  const opks = keys.opks.map(({ secretKey, publicKey }) => ({
    sk: bytesToHex(secretKey),
    pub: bytesToHex(publicKey),
  }));
  const session: DeviceSession = {
    did,
    deviceId: keys.deviceId,
    signerPub,
    signerSk: bytesToHex(signer.secretKey),
    grant: signGrant(accountIk, signerPub, did),
    ikPub: bytesToHex(keys.ik.publicKey),
    ikSk: bytesToHex(keys.ik.secretKey),
    spkPub: bytesToHex(keys.spk.publicKey),
    spkSk: bytesToHex(keys.spk.secretKey),
    spkSig: bytesToHex(keys.spkSig),
    opks,
  };
  const deviceId = hexToB64(keys.deviceId);
  const deviceIkPub = bytesToB64(keys.ik.publicKey);
  const record: store.DeviceRecord = {
    deviceId,
    deviceIkPub,
    signedPrekey: { id: 1, pub: hexToB64(session.spkPub), sig: hexToB64(session.spkSig) },
    oneTimePrekeys: opks.map(({ pub }, place) => ({ id: place + 1, pub: hexToB64(pub) })),
    signerPub: hexToB64(signerPub),
    devicecert: {
      deviceIkPub,
      deviceId,
      did: bytesToB64(did16(did)),
      sigAcctIk: hexToB64(signDeviceCert(accountIk, keys, did).sigAcctIK),
    },
    deviceLabel: 'Phone',
    formFactor: 'DEVICE_FORM_FACTOR_PHONE',
    installTag: bytesToB64(new Uint8Array(32)),
  };
  return { session, record };
}

/** Uses the account key to sign a request that revokes a device or an identity. */
function byAccount({ did, accountIk }: typeof ann, tag: string, ...fields: Uint8Array[]) {
  const now = Date.now();
  const signed = concatU8(utf8(tag), did16(did), ...fields, u64BE(now));
  return {
    did: bytesToB64(did16(did)),
    timestamp: `${now}`,
    sigAcctIk: bytesToB64(signPayload(accountIk, signed)),
  };
}

test('an identity is known once it is registered', async () => {
  const { did, registeredAt, accountIk } = ann;
  expect(await store.storeExists(did)).toEqual({ exists: true, registeredAt });
  expect(await store.storeGetAccountIK(did)).toEqual({
    accountIkPub: bytesToHex(accountIk.publicKey),
    valid: true,
  });
  const nobody = canonicalDid('f'.repeat(32));
  expect(await store.storeExists(nobody)).toEqual({ exists: false, registeredAt: undefined });
  expect(await store.storeGetAccountIK(nobody)).toEqual({ accountIkPub: '', valid: false });
});

test('a device is published, keeps its prekeys fresh, and is revoked', async () => {
  const { did, accountIk } = ann;
  const { session, record } = createDevice(accountIk, did);
  const storeLogin = vi.fn(store.storeLogin);
  const device = createDeviceSession({
    ...memoryPhone(),
    ...store,
    storeLogin,
    serverTimeNow: Date.now,
  });
  await device.saveDeviceSession(session);
  expect(await device.publishDevice(session, record)).toBe(true);
  await device.refreshDeviceActive();
  await expect(storeLogin.mock.results[0]?.value).resolves.toEqual({});
  expect(await device.replenishOpks(session, 3)).toBe(5);
  await device.rotateSpk(session);
  expect(await device.selfDeviceState(session)).toBe('registered');

  const stored = await device.loadDeviceSession();
  const bundleOf = async (deviceId: string) =>
    (await getPrekeyBundle(did)).devices.find((each) => each.deviceId === deviceId);
  expect(await bundleOf(session.deviceId)).toMatchObject({
    spkPub: stored?.spkPub,
    opkPubs: [session.opks[0]?.pub],
  });
  await device.replaceOpksOnce(session);
  const replaced = await device.loadDeviceSession();
  expect((await bundleOf(session.deviceId))?.opkPubs).toEqual([replaced?.opks[5]?.pub]);

  await store.storeRevokeDevice(did, {
    ...byAccount(ann, 'quenda:revoke-dev:v1', hexToBytes(session.signerPub)),
    signerPub: hexToB64(session.signerPub),
  });
  expect(await device.selfDeviceState(session)).toBe('revoked');
  expect(await bundleOf(session.deviceId)).toBeUndefined();
  expect(await bundleOf(ann.session.deviceId)).toBeDefined();
});

test('stored messages come page by page, with the strangers who sent them', async () => {
  const [sender, receiver] = [did16(ben.did), did16(ann.did)];
  const senderDeviceId = hexToBytes(ben.session.deviceId);
  const bundle = { senderId: sender, body: Uint8Array.of(1), wraps: [], sigSigner: sender };
  const ik = hexToBytes(ben.session.ikPub);
  const now = Date.now();
  const send = (senderSeq: number, rest = {}) =>
    fileMessage(
      network.state,
      now,
      '/im/1/x/proto',
      encodeMessage({
        messageContent: encodeBundle(bundle),
        sender,
        receiver,
        timestamp: now,
        messageId: { senderDeviceId, senderSeq },
        hlc: { physicalTime: now, logicalCounter: senderSeq },
        messageType: MSG_TYPE.MESSAGE,
        ...rest,
      }),
    );
  const anchorMsgId = { senderDeviceId, senderSeq: 1 };
  send(1, { ackMarks: [{ senderDeviceId, watermarkSeq: 7 }], helloParams: { ik } });
  send(2, { messageType: MSG_TYPE.REACTION, anchorMsgId });
  send(3, { messageType: MSG_TYPE.GROUP_KEY_REQ, messageContent: Uint8Array.of(255) });

  const { STORE_SWARM0_URL } = network.config;
  const address = sessionAddr(sender, receiver);
  const request = {
    did: bytesToB64(receiver),
    deviceId: hexToB64(ann.session.deviceId),
    sessionId: bytesToB64(address),
    limit: 2,
  };
  const first = await pullMessages(STORE_SWARM0_URL, request);
  expect(first.messages?.map(parsePulled)).toMatchObject([
    {
      ...{ sender, receiver, deviceId: senderDeviceId, seq: 1, hlc: { l: now, c: 1 } },
      ...{ timestamp: now, serverTimestamp: now, messageType: MSG_TYPE.MESSAGE, bundle },
      ...{ helloParams: { ik }, ackMarks: [{ senderDeviceId, watermarkSeq: 7 }] },
    },
    { seq: 2, messageType: MSG_TYPE.REACTION, ackMarks: undefined },
  ]);
  expect(first.maxPullIndex).toEqual(
    encodeCursor(hlcEncode10({ l: now, c: 2 }), senderDeviceId, 2),
  );

  const next = { ...request, startToPullIndex: first.maxPullIndex };
  const second = await pullMessages(STORE_SWARM0_URL, next);
  expect(second).toMatchObject({ reachedEnd: true });
  expect(second.messages?.map(parsePulled)).toMatchObject([
    { seq: 3, messageType: MSG_TYPE.GROUP_KEY_REQ, bundle: { wraps: [] } },
  ]);

  const reactions = await listReactions(STORE_SWARM0_URL, {
    targetMsgId: bytesToB64(concatU8(senderDeviceId, u64BE(1))),
    addr: bytesToB64(address),
    scope: 's',
  });
  expect(reactions.map(parsePulled)).toMatchObject([{ seq: 2 }]);
  expect(await listStrangers()).toEqual([ben.did]);
});

test('presence', async () => {
  expect((await putPresence()).updatedAt).toBeGreaterThan(0);
  const online = { coarseSeen: 'online', visible: true };
  expect(await getPresence(ann.did)).toEqual(online);
  const views = await batchGetPresence(network.config.STORE_SWARM0_URL, [ben.did, ann.did]);
  expect(views).toEqual(
    new Map([
      [didHex(ben.did), { coarseSeen: 'unspecified', visible: false }],
      [didHex(ann.did), online],
    ]),
  );
});

test('whoever signs in finds the backup', async () => {
  const { key, randomness, jwt } = ann.signedIn;
  const { sub, aud, iss } = JSON.parse(atob(jwt.split('.')[1] ?? ''));
  const index = thresholdIndexOidc('google', sub, aud, iss);
  const body = {
    index: bytesToB64(index),
    gating: {
      oidc: {
        idToken: jwt,
        ephPk: bytesToB64(key.publicKey),
        maxEpoch: 142,
        randomness: bytesToB64(decToBytesBE(randomness, 16)),
        sigEph: bytesToB64(thresholdEphSig(key, index)),
      },
    },
  };
  const blobs = { encBlob: bytesToB64(new Uint8Array(72)), encSalt: 'AQ==' };
  expect(await store.storeGetBackup(body)).toBeUndefined();
  await store.storePutBackup(ann.did, { ...body, blobs });
  expect(await store.storeGetBackup(body)).toEqual(blobs);
  expect(await store.storeDeleteBackup(body)).toBe(true);
  expect(await store.storeDeleteBackup(body)).toBe(false);
});

test('a revoked identity keeps its key', async () => {
  await store.storeRevokeDID(ben.did, byAccount(ben, 'quenda:revoke-did:v1'));
  expect(await store.storeGetAccountIK(ben.did)).toEqual({
    accountIkPub: bytesToHex(ben.accountIk.publicKey),
    valid: false,
  });
  expect((await getPrekeyBundle(ben.did)).devices).toEqual([]);
});
