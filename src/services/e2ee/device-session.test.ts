import { expect, test } from 'vitest';
import * as device from './device-session';
import { aDeviceSession, DID } from './device-session-fixture';

test('the live instance keeps its records in the stores of the phone', async () => {
  const session = aDeviceSession();
  await device.saveDeviceSession(session, { strict: true });
  await device.suspendDeviceSessionForDid(DID);
  expect(await device.loadDeviceSession()).toBeNull();
  expect(await device.selfDeviceState(session)).toBe('unknown');
  await device.clearDeviceSessionForDid(DID, {
    strict: true,
    beforeRemove: async (ikPub) => expect(ikPub).toBe(session.ikPub),
  });
});
