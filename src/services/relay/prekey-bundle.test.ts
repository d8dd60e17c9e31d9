import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { configureMessageDeps } from '@/core/message-deps';
import { canonicalDid, didHex } from '@/lib/did';
import {
  generateAccountIk,
  generateDeviceKeys,
  signDeviceCert,
  signGrant,
} from '@/services/crypto';
import { bytesToB64, hexToB64 } from '@/services/store/bytes';
import { playStores, refuse } from '@/services/store/servers-fixture';
import { getPrekeyBundle, type StorePreKeyBundle } from './prekey-bundle';

const DID = canonicalDid('ab'.repeat(16));
const accountIk = generateAccountIk();
const accountIkPub = bytesToB64(accountIk.publicKey);

function aDevice(did = DID) {
  const keys = generateDeviceKeys(1);
  const deviceId = hexToB64(keys.deviceId);
  const deviceIkPub = bytesToB64(keys.ik.publicKey);
  const { sigAcctIK } = signDeviceCert(accountIk, keys, did);
  return {
    deviceId,
    deviceIkPub,
    signedPrekey: { pub: bytesToB64(keys.spk.publicKey), sig: bytesToB64(keys.spkSig) },
    oneTimePrekey: { pub: bytesToB64(keys.opks[0]?.publicKey ?? new Uint8Array()) },
    devicecert: {
      deviceId,
      deviceIkPub,
      did: hexToB64(didHex(did)),
      sigAcctIk: hexToB64(sigAcctIK),
    },
  } satisfies StorePreKeyBundle;
}

const device = aDevice();
const { deviceId: _, ...unnamed } = device;
const { oneTimePrekey: __, ...withoutOneTime } = device;
const { devicecert: ___, ...uncertified } = device;

test.each([
  { name: 'a whole one', entry: device, isKept: true },
  { name: 'one named by its certificate only', entry: unnamed, isKept: true },
  { name: 'one without one-time prekeys', entry: withoutOneTime, isKept: true, opks: 0 },
  { name: 'one without a certificate', entry: uncertified },
  {
    name: 'one with the certificate of another',
    entry: { ...device, devicecert: aDevice().devicecert },
  },
  { name: 'one of another identity', entry: aDevice(canonicalDid('cd'.repeat(16))) },
  {
    name: 'one whose signed prekey is forged',
    entry: { ...device, signedPrekey: aDevice().signedPrekey },
  },
])('$name', async ({ entry, isKept = false, opks = 1 }) => {
  playStores(() => ({ accountIkPub, devices: [entry] }));
  const keyDiagnostic = vi.fn();
  configureMessageDeps({ keyDiagnostic });
  const { devices } = await getPrekeyBundle(DID);
  expect(devices.map(({ opkPubs }) => opkPubs.length)).toEqual(isKept ? [opks] : []);
  expect(keyDiagnostic).toHaveBeenCalledOnce();
});

test('a store lets nobody in as one of the own devices', async () => {
  const signerPub = 'ee'.repeat(32);
  const ownDevices = async (ownAccountIk: typeof accountIk) => {
    const { session } = playStores(() => ({ accountIkPub, devices: [device] }));
    const own = { ...session, did: DID, grant: signGrant(ownAccountIk, signerPub, DID) };
    configureMessageDeps({
      deviceSession: {
        loadDeviceSession: async () => own,
        subscribeDeviceSessionSaved: () => () => {},
      },
    });
    return (await getPrekeyBundle(DID)).devices.length;
  };
  expect(await ownDevices(accountIk)).toBe(1);
  expect(await ownDevices(generateAccountIk())).toBe(0);
});

test('a failure says whom it was about', async () => {
  playStores(() => refuse(403, 'ERR_DID_REVOKED'));
  const failure = { code: 'ERR_DID_REVOKED', subjectDid: DID };
  await expect(getPrekeyBundle(DID)).rejects.toMatchObject(failure);
  playStores(() => ({}));
  expect(await getPrekeyBundle(DID)).toEqual({ accountIkPub: '', devices: [] });
  expect(bytesToHex(accountIk.publicKey)).toHaveLength(64);
});
