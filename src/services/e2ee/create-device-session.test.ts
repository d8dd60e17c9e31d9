import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type { RegistrationBody } from '@/services/store/account-calls';
import { hexToB64 } from '@/services/store/bytes';
import { type DeviceSession, sessionAuthorizes } from './create-device-session';
import {
  aDeviceSession,
  BODY,
  clockRejection,
  DID,
  listed,
  SLOT,
  setUp,
} from './device-session-fixture';

const ACTIVE = 'device.session.current';
const CHANGED = 'ERR_DEVICE_SESSION_CHANGED';

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterAll(() => {
  vi.restoreAllMocks();
});

async function setUpSuspended() {
  const phone = setUp();
  const session = aDeviceSession();
  await phone.device.saveDeviceSession(session);
  await phone.device.suspendDeviceSessionForDid(DID);
  phone.storeListDevices.mockResolvedValue([listed(session)]);
  return { ...phone, session };
}

describe('a saved record', () => {
  test('is that of the active identity, and told to everyone', async () => {
    const { device, setLocalSessionTag, setPresenceViewer } = setUp();
    const session = aDeviceSession();
    const onEpoch = vi.fn();
    const onSaved = vi.fn();
    device.subscribeDeviceSessionEpoch(onEpoch);
    device.subscribeDeviceSessionSaved(() => {
      throw new Error('a listener of somebody else');
    });
    device.subscribeDeviceSessionSaved(onSaved);

    await device.saveDeviceSession(session);
    expect(await device.loadDeviceSession()).toEqual(session);
    expect(device.deviceSessionEpoch()).toBe(1);
    expect(onEpoch).toHaveBeenCalledOnce();
    expect(onSaved).toHaveBeenCalledWith(session);
    expect(setLocalSessionTag).toHaveBeenLastCalledWith(session.ikPub);
    expect(setPresenceViewer).toHaveBeenLastCalledWith(BODY);
  });

  test('that could not be stored fails its caller only if asked to', async () => {
    const { device, kv, secureSet, keyDiagnostic } = setUp();
    secureSet.mockRejectedValue(new Error('full'));
    await device.saveDeviceSession(aDeviceSession());
    await expect(device.saveDeviceSession(aDeviceSession(), { strict: true })).rejects.toThrow(
      'full',
    );
    expect(device.deviceSessionEpoch()).toBe(2);
    expect(keyDiagnostic).toHaveBeenLastCalledWith('save-failed', expect.anything());
    expect(kv.has(ACTIVE)).toBe(false);
  });

  test('is there at the next start, also on a full disk', async () => {
    const { device, kvSet } = setUp();
    await device.saveDeviceSession(aDeviceSession());
    kvSet.mockRejectedValue(new Error('full'));
    expect(await device.activateDeviceSession(DID)).toBe(true);
  });

  test('takes away what the phone kept as the device that it was before', async () => {
    const { device, removeOwned } = setUp();
    const [former, next, last] = [aDeviceSession(), aDeviceSession(), aDeviceSession()];
    const isGone = ({ deviceId }: DeviceSession) => expect(removeOwned).toBeCalledWith(deviceId);
    await device.saveDeviceSession(former);
    await device.saveDeviceSession(former);
    expect(removeOwned).not.toHaveBeenCalled();

    // Simulates that the app ends before it has removed what this phone stored under its former
    // device id.
    removeOwned.mockRejectedValue(new Error('ended'));
    await device.saveDeviceSession(next);
    await device.saveDeviceSession(next);
    removeOwned.mockReset();
    await device.saveDeviceSession(last);
    await vi.waitFor(() => [former, next].forEach(isGone));
    expect(removeOwned).not.toBeCalledWith(last.deviceId);
  });

  test('keeps prekeys that were made since its caller read it', async () => {
    const { device } = setUp();
    const session = aDeviceSession();
    await device.saveDeviceSession(session);
    await device.replenishOpks(session);
    await device.rotateSpk(session);
    const renewed = await device.loadDeviceSession();
    await device.saveDeviceSession(session);
    expect(await device.loadDeviceSession()).toEqual(renewed);
  });

  test('stays when its identity is not the active one', async () => {
    const { device } = setUp();
    const session = aDeviceSession();
    const other = aDeviceSession(canonicalDid('ab'.repeat(16)));
    await device.saveDeviceSession(session);
    await device.saveDeviceSession(other);
    expect(await device.deviceSessionForDid(DID)).toEqual(session);
    expect(await device.activateDeviceSession(DID)).toBe(true);
    expect(await device.loadDeviceSession()).toEqual(session);

    await device.clearDeviceSession();
    expect(await device.hasDeviceSession(DID)).toBe(false);
    expect(await device.loadDeviceSession()).toBeNull();
    expect(await device.hasDeviceSession(other.did)).toBe(true);
  });
});

test('an identity that is left while its record loads does not come back', async () => {
  const { device, secure, secureGet, setLocalSessionTag } = setUp();
  const next = aDeviceSession(canonicalDid('ab'.repeat(16)));
  await device.saveDeviceSession(next);
  await device.saveDeviceSession(aDeviceSession());
  await device.loadDeviceSession();
  secureGet.mockClear();

  let answer = () => {};
  secureGet.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = () => resolve(secure.get(SLOT) ?? null);
    }),
  );
  const loading = device.loadDeviceSession();
  await vi.waitFor(() => expect(secureGet).toHaveBeenCalledWith(SLOT));
  await device.activateDeviceSession(next.did);
  answer();
  await loading;
  expect(setLocalSessionTag).toHaveBeenLastCalledWith(next.ikPub);
});

describe('the record of a version with one identity', () => {
  const session = aDeviceSession();
  const legacy = JSON.stringify(session);

  test('moves into its slot and becomes active', async () => {
    const { device, secure, secureSet } = setUp();
    secure.set('device.session.v1', legacy);
    secureSet.mockRejectedValueOnce(new Error('locked'));
    expect(await device.loadDeviceSession()).toBeNull();
    expect(await device.loadDeviceSession()).toEqual(session);
    expect([...secure.keys()]).toEqual([SLOT]);
  });

  test('gives way to a newer one', async () => {
    const { device, kv, secure } = setUp();
    const newer = aDeviceSession();
    secure.set('device.session.v1', legacy).set(SLOT, JSON.stringify(newer));
    expect(await device.deviceSessionForDid(DID)).toEqual(newer);
    expect(kv.has(ACTIVE)).toBe(false);
    expect(secure.size).toBe(1);
  });
});

describe('deleting a record', () => {
  test('first gives its identity key to whoever asked for it', async () => {
    const { device, session, secure, kv } = await setUpSuspended();
    const beforeRemove = vi.fn(async () => expect(secure.has(SLOT)).toBe(true));
    await device.clearDeviceSessionForDid(DID, { strict: true, beforeRemove });
    expect(beforeRemove).toHaveBeenCalledWith(session.ikPub);
    expect(secure.size + kv.size).toBe(0);
    await device.clearDeviceSessionForDid(DID, { strict: true, beforeRemove: async () => {} });
  });

  test('comes after everything that only the record says is its', async () => {
    const { device, session, secure, removeOwned, withSessionLock } = await setUpSuspended();
    removeOwned.mockImplementation(async () => expect(secure.has(SLOT)).toBe(true));
    withSessionLock.mockResolvedValue();
    await device.clearDeviceSessionForDid(DID, { strict: true });
    expect(removeOwned).toHaveBeenCalledWith(session.deviceId);
    expect(secure.has(SLOT)).toBe(false);
  });

  test('takes along what a message that is just being opened keeps', async () => {
    const { device, session, removeOwned, withSessionLock } = await setUpSuspended();
    withSessionLock.mockImplementationOnce(async (task) => {
      removeOwned.mockClear();
      // While the deletion of a device's record waits for the session lock, another identity's
      // record may be saved. The deleted device's sessions must still be removed.
      await device.saveDeviceSession(aDeviceSession(canonicalDid('e'.repeat(32))));
      return task();
    });
    await device.clearDeviceSessionForDid(DID, { strict: true });
    expect(removeOwned).toHaveBeenCalledWith(session.deviceId);
  });

  test('that is damaged keeps its secrets out of the error', async () => {
    const { device, secure } = setUp();
    secure.set(SLOT, '{"ikSk":5ec2e7}');
    await expect(
      device.clearDeviceSessionForDid(DID, { strict: true, beforeRemove: async () => {} }),
    ).rejects.toThrow(/^not JSON$/);
  });

  test("doesn't happen when the slot holds another identity's", async () => {
    const { device, secure } = setUp();
    secure.set(SLOT, JSON.stringify(aDeviceSession(canonicalDid('ab'.repeat(16)))));
    await expect(
      device.clearDeviceSessionForDid(DID, { strict: true, beforeRemove: async () => {} }),
    ).rejects.toThrow('ERR_DEVICE_SESSION_IDENTITY');
    expect(secure.has(SLOT)).toBe(true);
  });
});

describe('a suspended record', () => {
  test('is out of use until it is recovered and saved', async () => {
    const { device, session } = await setUpSuspended();
    expect(await device.loadDeviceSession()).toBeNull();
    expect(await device.activateDeviceSession(DID)).toBe(false);

    const recovered = (await device.recoverSuspendedDevice(DID)) as DeviceSession;
    expect(recovered).toEqual(session);
    expect(device.isRecoveredSession(recovered)).toBe(true);
    expect(device.isRecoveredSession(session)).toBe(false);

    await device.saveDeviceSession(recovered);
    expect(await device.loadDeviceSession()).toEqual(session);
    await expect(device.saveDeviceSession(recovered)).rejects.toThrow(CHANGED);
  });

  test.each([
    { server: 'lists no such device', devices: () => [] },
    {
      server: 'has revoked it',
      devices: (session: DeviceSession) => [listed(session, { revoked: true })],
    },
  ])('stays suspended when the server $server', async ({ devices }) => {
    const { device, session, storeListDevices } = await setUpSuspended();
    storeListDevices.mockResolvedValue(devices(session));
    expect(await device.recoverSuspendedDevice(DID)).toBeNull();
  });

  test('is of no use after a reinstall', async () => {
    const { device, installTagB64 } = await setUpSuspended();
    installTagB64.mockResolvedValue('another installation');
    expect(await device.recoverSuspendedDevice(DID)).toBeNull();
  });

  test("isn't recovered while it is being published, or with another signer", async () => {
    const { device, session, storeListDevices } = await setUpSuspended();
    storeListDevices.mockImplementationOnce(async () => {
      await device.publishDevice(session, {});
      return [listed(session)];
    });
    const unconfirmed = 'ERR_DEVICE_REGISTRATION_UNCONFIRMED';
    await expect(device.recoverSuspendedDevice(DID)).rejects.toThrow(unconfirmed);
    storeListDevices.mockResolvedValue([listed(session, { signerPub: 'AAAA' })]);
    await expect(device.recoverSuspendedDevice(DID)).rejects.toThrow(unconfirmed);
  });

  test.each([0, 1, 2])(
    'is left as it was when the caller changes its mind after %i questions',
    async (yeses) => {
      const { device, kv, secure } = await setUpSuspended();
      const recovered = (await device.recoverSuspendedDevice(DID)) as DeviceSession;
      kv.set(ACTIVE, 'another');
      const kept = secure.get(SLOT);

      let asked = 0;
      const canReactivate = () => asked++ < yeses;
      await expect(device.saveDeviceSession(recovered, { canReactivate })).rejects.toThrow(CHANGED);
      expect(kv.get(ACTIVE)).toBe('another');
      expect(secure.get(SLOT)).toBe(kept);
      expect(device.deviceSessionEpoch()).toBe(1);
    },
  );
});

describe('the standing of this device', () => {
  test.each([
    { state: 'registered', devices: (session: DeviceSession) => [listed(session)] },
    {
      state: 'revoked',
      devices: (session: DeviceSession) => [listed(session, { revoked: true })],
    },
    {
      state: 'evicted',
      devices: (session: DeviceSession) => [listed({ ...session, deviceId: 'ee'.repeat(16) })],
    },
    { state: 'pending', devices: () => [] },
  ])('$state', async ({ state, devices }) => {
    const { device, storeListDevices } = setUp();
    const session = aDeviceSession();
    storeListDevices.mockResolvedValue(devices(session));
    expect(await device.selfDeviceState(session)).toBe(state);
  });

  test('unknown, when the server or the phone cannot tell', async () => {
    const { device, storeListDevices, kvGet } = setUp();
    storeListDevices.mockRejectedValueOnce(new Error('offline'));
    expect(await device.selfDeviceState(aDeviceSession())).toBe('unknown');
    kvGet.mockRejectedValueOnce(new Error('damaged'));
    expect(await device.selfDeviceState(aDeviceSession())).toBe('unknown');
  });

  test('pending, while or until it is published', async () => {
    const { device, storePublishDevice, storeListDevices } = setUp();
    const session = aDeviceSession();
    storeListDevices.mockResolvedValue([listed(aDeviceSession())]);
    let answer = () => {};
    storePublishDevice.mockReturnValueOnce(
      new Promise((resolve) => {
        answer = () => resolve({});
      }),
    );
    const publishing = device.publishDevice(session, {});
    const asked = device.selfDeviceState(session);
    answer();
    await publishing;
    expect(await asked).toBe('pending');
    expect(await device.selfDeviceState(session)).toBe('evicted');

    storePublishDevice.mockRejectedValue(clockRejection());
    await device.publishDevice(session, {});
    expect(await device.selfDeviceState(session)).toBe('pending');
  });

  test('a lost identity is registered again, and it is known when that can’t succeed', async () => {
    const { device, storeRegisterDID } = setUp();
    const session = aDeviceSession();
    const signedPrekey = { id: 1, pub: 'first', sig: 'first' };
    const registration = { accountIkPub: 'key', firstDevice: { signedPrekey } } as RegistrationBody;
    const impossible = { code: 'ERR_NOT_REGISTERED_AGAIN' };
    await expect(device.publishAgain(session)).rejects.toMatchObject(impossible);
    await device.keepRegistration(session.deviceId, registration);
    await device.publishAgain(session);
    const present = { id: 1, pub: hexToB64(session.spkPub), sig: hexToB64(session.spkSig) };
    expect(storeRegisterDID.mock.calls).toEqual([
      [DID, { accountIkPub: 'key', firstDevice: { signedPrekey: present } }],
    ]);

    storeRegisterDID.mockRejectedValueOnce(new CodedError('ERR_TIMEOUT'));
    await expect(device.publishAgain(session)).rejects.toMatchObject({ code: 'ERR_TIMEOUT' });
    storeRegisterDID.mockRejectedValueOnce(new CodedError('ERR_BAD_PROOF'));
    await expect(device.publishAgain(session)).rejects.toMatchObject(impossible);
  });
});

test('a record speaks for its own DID when it is whole', () => {
  const session = aDeviceSession();
  expect(sessionAuthorizes(session, DID)).toBe(true);
  expect(sessionAuthorizes(null, DID)).toBe(false);
  expect(sessionAuthorizes(session, canonicalDid('ab'.repeat(16)))).toBe(false);
  for (const damage of [
    { grant: aDeviceSession().grant },
    { spkSk: '' },
    { opks: [{ sk: '', pub: 'ab' }] },
    { opks: undefined },
  ]) {
    expect(sessionAuthorizes({ ...session, ...damage } as DeviceSession, DID)).toBe(false);
  }
});
