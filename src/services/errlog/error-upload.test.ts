import { hexToBytes } from '@noble/hashes/utils.js';
import { expect, onTestFinished, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { flushLog, installAppLog, trace } from '@/diagnostics/app-log';
import type { LogBundle } from '@/diagnostics/log-sink';
import { generateSignerKey, signPayload } from '@/services/crypto';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { startLocalNetwork } from '../../../localnet/network';
import { uploadErrorLogsNow } from './error-upload';
import { createUploadIdentity } from './upload-identity';
import { deviceIdFromPub, signedHeaders, ulid } from './upload-request';
import {
  type ErrorUploadState,
  runUpload,
  UPLOAD_DAY_BYTES,
  UPLOAD_STATE_KEY,
} from './upload-runner';

const NOON = Date.UTC(2030, 0, 1, 12);
const BUNDLE: LogBundle = {
  ...{ path: '/b', size: 10, sha256: 'ab', lines: 1, errors: 1, crashes: 0 },
  ...{ truncated: false, lastT: 777 },
};

function setUp(state: Partial<ErrorUploadState> = {}, bundle: Partial<LogBundle> = {}) {
  const stored = new Map([[UPLOAD_STATE_KEY, JSON.stringify({ day: '2030-01-01', ...state })]]);
  const key = generateSignerKey();
  const port = {
    build: vi.fn(async () => ({ ...BUNDLE, ...bundle })),
    upload: vi.fn(async () => ({ status: 202, body: '' })),
    discard: vi.fn(async () => {}),
  };
  const ports = {
    ...{ baseUrl: 'https://logs.example//', port, profile: 'test' as const },
    identity: async () => ({
      ...{ did: null, deviceId: 'd', signerPub: key.publicKey, grantSig: null },
      sign: (bytes: Uint8Array) => signPayload(key, bytes),
    }),
    enabled: vi.fn(async () => true),
    store: {
      get: async (name: string) => stored.get(name) ?? null,
      set: async (name: string, text: string) => void stored.set(name, text),
    },
    now: vi.fn(() => NOON),
    random: (length: number) => new Uint8Array(length),
  };
  const kept = (): ErrorUploadState => JSON.parse(stored.get(UPLOAD_STATE_KEY) ?? '');
  return { ports, port, kept, run: () => runUpload(ports, 'startup') };
}

test('sends the news since the last time, once for all who ask', async () => {
  const { port, kept, run } = setUp({ cursorT: 5, count: 9 });
  expect(await Promise.all([run(), run()])).toEqual(['ok', 'ok']);
  expect(port.build).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ sinceT: 5 }));
  expect(port.upload.mock.lastCall).toMatchObject(['https://logs.example/v1/logs', '/b', {}]);
  expect(port.discard).toHaveBeenCalledOnce();
  expect(kept()).toMatchObject({ cursorT: 777, count: 10, bytes: 10, failures: 0 });
});

test.each([
  ['ten were sent', { count: 10 }, {}, 'quota'],
  ['ten were sent, but the app crashed', { count: 10 }, { crashes: 1 }, 'ok'],
  ['the last bytes of the day', { bytes: UPLOAD_DAY_BYTES - 10 }, {}, 'ok'],
  ['too many bytes, even with a crash', { bytes: UPLOAD_DAY_BYTES - 9 }, { crashes: 1 }, 'quota'],
  ['ten were sent yesterday', { day: '2029-12-31', count: 10 }, {}, 'ok'],
  ['too early after a failure', { backoffUntil: NOON + 1 }, {}, 'backoff'],
])('%s: %j', async (_, state, bundle, result) => {
  expect(await setUp(state, bundle).run()).toBe(result);
});

test.each([
  [503, 0, 'retry', 60_000],
  [0, 2, 'retry', 240_000],
  [429, 9, 'retry', 21_600_000],
  [400, 2, 'rejected', 21_600_000],
])('status %i after %i failures: %s', async (status, failures, result, waitMs) => {
  const { port, kept, run } = setUp({ failures });
  if (status) port.upload.mockResolvedValue({ status, body: '' });
  else port.upload.mockRejectedValue(new Error('offline'));
  expect(await run()).toBe(result);
  expect(kept()).toMatchObject({ failures: failures + 1, backoffUntil: NOON + waitMs, count: 0 });
});

test('upload ids sort by time', () => {
  expect(ulid(0, new Uint8Array(10))).toBe('0'.repeat(26));
  expect(ulid(1, new Uint8Array(10))).toBe(`${'0'.repeat(9)}1${'0'.repeat(16)}`);
  expect(ulid(0, new Uint8Array(10).fill(255)).slice(10)).toBe('Z'.repeat(16));
  expect(() => ulid(0, new Uint8Array(9))).toThrow('ulid needs 10 random bytes');
});

test('signs as the server expects it', () => {
  // The first test key of RFC 8032, section 7.1.
  const secretKey = hexToBytes('9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60');
  const publicKey = hexToBytes('d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a');
  const headers = signedHeaders(
    {
      ...{ did: null, deviceId: deviceIdFromPub(publicKey), signerPub: publicKey, grantSig: null },
      sign: (bytes) => signPayload({ secretKey, publicKey }, bytes),
    },
    '1700000000000',
    '0'.repeat(26),
    'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855',
  );
  expect(headers['X-Sig']).toBe(
    'YTLXVggwAQ3P0dB+gWJ8LfBaGacxRLb0O9L6Qqycj7y7UJ/CqY/9Q52t5yqO+oioMtzUTgSqM8GQYPigXmfXDw==',
  );
  expect(headers).not.toHaveProperty('X-DID');
});

test('the installation keeps its id, and speaks for the identity when there is one', async () => {
  const stored = new Map([['errlog.install.v1', '{"sk":"XY","pk":"XY"}']]);
  const session = aDeviceSession();
  const start = (signedIn: boolean) =>
    createUploadIdentity({
      secureGet: async (name) => stored.get(name) ?? null,
      secureSet: async (name, text) => void stored.set(name, text),
      loadDeviceSession: async () => (signedIn ? session : null),
    }).loadUploadIdentity();
  const anonymous = await start(false);
  const known = await start(true);
  expect([anonymous.did, known.did]).toEqual([null, session.did]);
  expect(known.deviceId).toBe(anonymous.deviceId);
  expect(known.signerPub).toEqual(hexToBytes(session.signerPub));
});

test('the server takes what the app has logged, and gets no line twice', async () => {
  const network = await startLocalNetwork();
  onTestFinished(() => network.stop());
  configureBuild(network.config);
  installAppLog();
  trace('relay.lost', { ms: 5 });
  await flushLog();
  expect(await uploadErrorLogsNow()).toBe('ok');
  expect(await uploadErrorLogsNow()).toBe('nothing');
});
