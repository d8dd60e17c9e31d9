import { bytesToHex } from '@noble/hashes/utils.js';
import { vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { CodedError, hasCode } from '@/lib/errors';
import {
  generateAccountIk,
  generateDeviceKeys,
  generateSignerKey,
  signGrant,
} from '@/services/crypto';
import { hexToB64 } from '@/services/store/bytes';
import { createDeviceSession, type DeviceSession } from './create-device-session';
import type { ListedDevice } from './device-standing';

export const DID = canonicalDid('00112233445566778899aabbccddeeff');
export const BODY = '00112233445566778899aabbccddeeff';
export const SLOT = `device.session.v1.${BODY}`;

export function aDeviceSession(did = DID): DeviceSession {
  const { deviceId, ik, spk, spkSig, opks } = generateDeviceKeys();
  const signer = generateSignerKey();
  const signerPub = bytesToHex(signer.publicKey);
  return {
    did,
    deviceId,
    signerPub,
    signerSk: bytesToHex(signer.secretKey),
    grant: signGrant(generateAccountIk(), signerPub, did),
    ikPub: bytesToHex(ik.publicKey),
    ikSk: bytesToHex(ik.secretKey),
    spkPub: bytesToHex(spk.publicKey),
    spkSk: bytesToHex(spk.secretKey),
    spkSig: bytesToHex(spkSig),
    opks: opks.map((opk) => ({
      sk: bytesToHex(opk.secretKey),
      pub: bytesToHex(opk.publicKey),
    })),
  };
}

export const listed = (
  { deviceId, signerPub }: DeviceSession,
  changes: Partial<ListedDevice> = {},
): ListedDevice => ({
  deviceId: hexToB64(deviceId),
  signerPub: hexToB64(signerPub),
  revoked: false,
  ...changes,
});

/** Creates the phone's storage in memory, and a server whose answers are chosen by the test. */
export function setUp() {
  const kv = new Map<string, unknown>();
  const secure = new Map<string, string>();
  const ports = {
    kvGet: vi.fn(async (key: string) => kv.get(key) ?? null),
    kvSet: vi.fn(async (key: string, value: unknown) => void kv.set(key, value)),
    kvRemove: async (key: string) => void kv.delete(key),
    secureGet: vi.fn(async (key: string) => secure.get(key) ?? null),
    secureSet: vi.fn(async (key: string, text: string) => void secure.set(key, text)),
    secureRemove: async (key: string) => void secure.delete(key),
    isOfThisInstallation: async () => true,
    storeListDevices: vi.fn(async (): Promise<ListedDevice[]> => []),
    storeLogin: vi.fn(async (_did: string, _body: object): Promise<unknown> => ({})),
    storePublishDevice: vi.fn(async (_did: string, _body: object): Promise<unknown> => ({})),
    storeRegisterDID: vi.fn(async (_did: string, _body: object): Promise<unknown> => ({})),
    storeReplenishOPK: vi.fn(async (_did: string, _body: object) => ({ opkTotal: 20 })),
    storeReplaceOPK: vi.fn(async (_did: string, _body: object) => ({ opkTotal: 20 })),
    storeRotateSPK: vi.fn(async (_did: string, _body: object): Promise<unknown> => ({})),
    isClockRejection: (error: unknown) => hasCode(error, 'ERR_REPLAY_SUSPECTED'),
    noteClockRejection: vi.fn(),
    serverTimeNow: vi.fn(() => 1_700_000_000_000),
    setLocalSessionTag: vi.fn(),
    setPresenceViewer: vi.fn(),
    keyDiagnostic: vi.fn(),
    removeOwned: vi.fn(async () => {}),
    withSessionLock: vi.fn((task: () => Promise<void>) => task()),
    installTagB64: vi.fn(async () => 'this installation'),
  };
  return { ...ports, kv, secure, device: createDeviceSession(ports) };
}

export const clockRejection = () => new CodedError('ERR_REPLAY_SUSPECTED');
