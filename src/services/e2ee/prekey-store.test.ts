import { hexToBytes } from '@noble/hashes/utils.js';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { verifyPayloadSig, verifySpkSig } from '@/services/crypto';
import { b64ToBytes, b64ToHex, concatU8, hexToB64, u64BE, utf8 } from '@/services/store/bytes';
import type { DeviceSession } from './create-device-session';
import { aDeviceSession, BODY, clockRejection, DID, setUp } from './device-session-fixture';

const NOW = 1_700_000_000_000;
const HOUR_MS = 60 * 60_000;

interface SignedBody {
  did: string;
  deviceId: string;
  timestamp: string;
  grant: object;
  sigSigner: string;
  oneTimePrekeys: { id: number; pub: string }[];
  signedPrekey: { id: number; pub: string; sig: string };
}

const bodyOf = (call: { mock: { lastCall?: unknown[] } }) => call.mock.lastCall?.[1] as SignedBody;

const isSigned = (body: SignedBody, session: DeviceSession, tag: string, ...bytes: Uint8Array[]) =>
  verifyPayloadSig(session.signerPub, concatU8(utf8(tag), ...bytes), b64ToBytes(body.sigSigner));

async function setUpDevice() {
  const phone = setUp();
  const session = aDeviceSession();
  await phone.device.saveDeviceSession(session);
  const stored = async () => (await phone.device.deviceSessionForDid(DID)) as DeviceSession;
  const kvOf = (key: string) => phone.kv.get(`${key}.v1.${session.deviceId}`);
  const setKv = (key: string, value: unknown) =>
    phone.kv.set(`${key}.v1.${session.deviceId}`, value);
  return {
    ...phone,
    session,
    stored,
    kvOf,
    setKv,
    device16: [hexToBytes(BODY), hexToBytes(session.deviceId)],
  };
}

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterAll(() => {
  vi.restoreAllMocks();
});

describe('publishing a device', () => {
  const record = { deviceLabel: 'phone' };

  test('sends its record, signed for this moment', async () => {
    const { device, session, device16, storePublishDevice, kvOf } = await setUpDevice();
    expect(await device.publishDevice(session, record)).toBe(true);
    const body = bodyOf(storePublishDevice);
    expect(Object.keys(body).join()).toBe('did,device,grant,sigSigner,timestamp');
    expect(body).toMatchObject({ did: hexToB64(BODY), device: record, timestamp: `${NOW}` });
    expect(isSigned(body, session, 'quenda:publish:v1', ...device16, u64BE(NOW))).toBe(true);
    expect(kvOf('device.pending_publish')).toBeNull();
  });

  test('signs once more when the time was refused', async () => {
    const { device, session, storePublishDevice, serverTimeNow } = await setUpDevice();
    storePublishDevice.mockRejectedValueOnce(clockRejection());
    serverTimeNow.mockReturnValueOnce(1);
    expect(await device.publishDevice(session, record)).toBe(true);
    expect(bodyOf(storePublishDevice).timestamp).toBe(`${NOW}`);
  });

  test('that failed waits for the next sign-in', async () => {
    const { device, session, storePublishDevice, noteClockRejection, kvOf, storeLogin } =
      await setUpDevice();
    storePublishDevice.mockRejectedValue(clockRejection());
    expect(await device.publishDevice(session, record)).toBe(false);
    expect(storePublishDevice).toHaveBeenCalledTimes(2);
    expect(noteClockRejection).toHaveBeenCalledOnce();
    expect(kvOf('device.pending_publish')).toEqual(record);

    storePublishDevice.mockResolvedValue({});
    await device.refreshDeviceActive();
    await vi.waitFor(() => expect(kvOf('device.pending_publish')).toBeNull());
    expect(storeLogin).toHaveBeenCalledOnce();
    expect(storePublishDevice).toHaveBeenCalledTimes(3);
  });
});

describe('one-time prekeys', () => {
  test('are stored, numbered on and uploaded', async () => {
    const { device, session, storeReplenishOPK, stored, kvOf } = await setUpDevice();
    expect(await device.replenishOpks(session)).toBe(20);
    const body = bodyOf(storeReplenishOPK);
    const pubs = body.oneTimePrekeys.map(({ pub }) => b64ToHex(pub));
    expect(body.oneTimePrekeys.map(({ id }) => id)).toEqual([5, 6, 7, 8, 9]);
    expect((await stored()).opks.map(({ pub }) => pub)).toEqual([
      ...session.opks.map(({ pub }) => pub),
      ...pubs,
    ]);
    expect(isSigned(body, session, 'quenda:opk:v1', u64BE(NOW), ...pubs.map(hexToBytes))).toBe(
      true,
    );
    expect(kvOf('opk.nextid')).toBe(10);
  });

  test.each([
    { totals: [17, 20], uploads: [1, 3], next: NOW },
    { totals: [17, 19], uploads: [1, 3], next: 0 },
    { totals: [undefined], uploads: [1], next: NOW },
    { totals: [40], uploads: [1], next: NOW + (7 * 24 - 12) * HOUR_MS },
  ])('are topped up as the server needs them: $totals', async ({ totals, uploads, next }) => {
    const { device, session, storeReplenishOPK, kvOf, setKv } = await setUpDevice();
    for (const opkTotal of totals) {
      storeReplenishOPK.mockResolvedValueOnce({ opkTotal } as { opkTotal: number });
    }
    setKv('opk.lasttopup', NOW - 12 * HOUR_MS + 1);
    await device.topUpOpksIfNeeded(session);
    expect(storeReplenishOPK).not.toHaveBeenCalled();

    setKv('opk.lasttopup', NOW - 12 * HOUR_MS);
    await device.topUpOpksIfNeeded(session);
    const counts = storeReplenishOPK.mock.calls.map(
      ([, body]) => (body as SignedBody).oneTimePrekeys.length,
    );
    expect(counts).toEqual(uploads);
    expect(kvOf('opk.lasttopup')).toBe(next);
  });

  test('are replaced once, by the same batch until it has arrived', async () => {
    const { device, session, device16, storeReplaceOPK, stored, kvOf } = await setUpDevice();
    storeReplaceOPK.mockRejectedValueOnce(new Error('offline'));
    await device.replaceOpksOnce(session);
    const first = bodyOf(storeReplaceOPK);
    await device.replaceOpksOnce(session);
    const body = bodyOf(storeReplaceOPK);
    await device.replaceOpksOnce(session);

    expect(storeReplaceOPK).toHaveBeenCalledTimes(2);
    expect(body.oneTimePrekeys).toEqual(first.oneTimePrekeys);
    expect((await stored()).opks).toHaveLength(24);
    const pubs = body.oneTimePrekeys.map(({ pub }) => b64ToBytes(pub));
    expect(isSigned(body, session, 'quenda:opk-replace:v1', ...device16, u64BE(NOW), ...pubs)).toBe(
      true,
    );
    expect(kvOf('opk.replace.pending')).toBeUndefined();
  });
});

describe('the signed prekey', () => {
  test('is exchanged, and old and new ones open what comes late or early', async () => {
    const { device, session, storeRotateSPK, stored, kvOf } = await setUpDevice();
    storeRotateSPK.mockImplementationOnce(async (_, body) => {
      const { spareSpks } = await stored();
      expect(spareSpks?.[0]?.pub).toBe(b64ToHex((body as SignedBody).signedPrekey.pub));
    });
    await device.rotateSpk(session);

    const { signedPrekey, ...body } = bodyOf(storeRotateSPK);
    const rotated = await stored();
    expect(signedPrekey.id).toBe(2);
    expect(b64ToHex(signedPrekey.pub)).toBe(rotated.spkPub);
    expect(b64ToHex(signedPrekey.sig)).toBe(rotated.spkSig);
    expect(verifySpkSig(session.ikPub, rotated.spkPub, rotated.spkSig)).toBe(true);
    expect(rotated.spareSpks).toEqual([{ sk: session.spkSk, pub: session.spkPub }]);
    expect(
      isSigned(
        body as SignedBody,
        session,
        'quenda:spk-rotate:v1',
        u64BE(NOW),
        hexToBytes(rotated.spkPub),
      ),
    ).toBe(true);
    expect(kvOf('spk.lastrotate')).toBe(NOW);
  });

  test('that the server perhaps has got stays at hand when its answer is lost', async () => {
    const { device, session, storeRotateSPK, stored } = await setUpDevice();
    storeRotateSPK.mockRejectedValueOnce(new Error('timeout'));
    await expect(device.rotateSpk(session)).rejects.toThrow('timeout');
    const lost = b64ToHex(bodyOf(storeRotateSPK).signedPrekey.pub);
    expect((await stored()).spkPub).toBe(session.spkPub);

    await device.rotateSpk(session);
    expect(bodyOf(storeRotateSPK).signedPrekey.id).toBe(3);
    const spares = (await stored()).spareSpks?.map(({ pub }) => pub);
    expect(spares).toEqual([session.spkPub, lost]);
  });

  test('is exchanged every seven days, counted from the first look', async () => {
    const { device, session, storeRotateSPK, serverTimeNow } = await setUpDevice();
    await device.maybeRotateSpk(session);
    serverTimeNow.mockReturnValue(NOW + 7 * 24 * HOUR_MS - 1);
    await device.maybeRotateSpk(session);
    expect(storeRotateSPK).not.toHaveBeenCalled();
    serverTimeNow.mockReturnValue(NOW + 7 * 24 * HOUR_MS);
    await device.maybeRotateSpk(session);
    expect(storeRotateSPK).toHaveBeenCalledOnce();
  });
});

test('new keys also reach a record that is suspended meanwhile, but no other device', async () => {
  const { device, session, secure } = await setUpDevice();
  const uploading = device.replenishOpks(session);
  await device.suspendDeviceSessionForDid(DID);
  await uploading;
  const inactive = 'ERR_INACTIVE_DEVICE_SESSION';
  await expect(device.replenishOpks(session)).rejects.toThrow(inactive);
  const slot = JSON.parse([...secure.values()][0] as string);
  expect(slot.suspended.opks).toHaveLength(9);

  await device.saveDeviceSession(aDeviceSession());
  await expect(device.rotateSpk(session)).rejects.toThrow(inactive);
});
