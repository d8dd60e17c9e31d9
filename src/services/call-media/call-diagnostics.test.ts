import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { createCallDiagnostics, newTestMeetingId, newTestSecret } from './call-diagnostics';

function setUp() {
  const setKey = vi.fn(async (_did: string, _key: Uint8Array, _keyIndex: number) => {});
  const session = aDeviceSession();
  const diagnostics = createCallDiagnostics({
    loadDeviceSession: async () => session,
    async connectToSfu({ onKeyProvider }) {
      await onKeyProvider?.({ setKey, dispose() {} }, 'me');
      return { peerId: 'sfu', wsUrl: 'wss://sfu', token: {} as never };
    },
    disconnectFromSfu: async () => {},
  });
  return { ...diagnostics, setKey, did: session.did };
}

test('two devices with the same secret have the same keys for each other', async () => {
  const [ann, ben] = [setUp(), setUp()];
  const room = { meetingId: newTestMeetingId(), mms: newTestSecret() };
  expect(room.meetingId).toMatch(/^[\w-]{22}$/);
  const log = vi.fn();
  await expect(ann.connect(room, true, log)).rejects.toThrow('Device session unavailable');
  await expect(ann.injectKeys(room, [ann.did], log)).rejects.toThrow('KeyProvider unavailable');

  await ann.loadIdentity();
  await ben.loadIdentity();
  await ann.connect(room, true, log);
  await ben.connect(room, false, log);
  expect(ben.setKey).not.toHaveBeenCalled();
  const written = { ...room, mms: ` 0x${room.mms.toUpperCase()} ` };
  await ben.injectKeys(written, [ann.did], log);
  const [[did, key, index] = []] = ann.setKey.mock.calls;
  const [[sameDid, sameKey] = []] = ben.setKey.mock.calls;
  expect([sameDid, bytesToHex(sameKey as Uint8Array), index]).toEqual([
    did,
    bytesToHex(key as Uint8Array),
    0,
  ]);

  const broken = { ...room, mms: room.mms.slice(1) };
  await expect(ann.injectKeys(broken, [ann.did], log)).rejects.toThrow(broken.mms);
  await ann.disconnect();
  expect(ann.hasKeyProvider()).toBe(false);
});
