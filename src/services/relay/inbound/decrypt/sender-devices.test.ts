import { expect, test } from 'vitest';
import { initRatchet, type RatchetSession } from '@/services/crypto';
import { randomBytes, x25519KeyPair } from '@/services/crypto/primitives';
import type { SessionArchive } from '@/services/e2ee/ratchet-store';
import { loadSenderDevice, type SessionStorage, saveSenderDevices } from './sender-devices';

const aSession = () =>
  initRatchet({ role: 'initiator', sk: randomBytes(32), peerDhPub: x25519KeyPair().publicKey });

function storageWith(stored: { session: RatchetSession; archive: SessionArchive }): SessionStorage {
  return {
    loadSession: async () => stored.session,
    saveSession: async (_peer, _device, session) => void Object.assign(stored, { session }),
    readPeerSeq: async () => undefined,
    loadArchive: async () => stored.archive,
    saveArchive: async (_peer, _device, archive) => void Object.assign(stored, { archive }),
    loadSessionGen: async () => 0,
    bumpSessionGen: async () => 1,
    hasPendingInit: async () => false,
    clearPendingInit: async () => {},
  };
}

test.each(['saveSession', 'bumpSessionGen'] as const)(
  'no session is lost when %s fails',
  async (step) => {
    const [former, fresh] = [aSession(), aSession()];
    const storage = storageWith({
      session: former,
      archive: { currentId: 'former', entries: [] },
    });
    const load = () => loadSenderDevice(storage, 'peer', 'device', 1);

    const device = await load();
    if (!device) throw new Error('locked');
    device.session = fresh;
    device.archive = { currentId: 'fresh', entries: [{ id: 'former', gen: 0, at: 1, s: former }] };
    for (const change of ['session', 'archive', 'generation'] as const) device.changes.add(change);
    const broken = { ...storage, [step]: () => Promise.reject(new Error('killed')) };
    const senders = [{ peer: 'peer', deviceHex: 'device', device }];
    await expect(saveSenderDevices(broken, senders, 1)).rejects.toThrow('killed');

    const again = await load();
    const kept = [again?.session, ...(again?.archive.entries ?? []).map(({ s }) => s)];
    expect(new Set(kept)).toEqual(new Set([former, fresh]));
    if (step === 'bumpSessionGen') {
      expect(again).toMatchObject({ session: fresh, archive: { currentId: 'fresh' } });
      expect(kept).toHaveLength(2);
    }
  },
);

test('keys of messages that an own device has missed for good make none slower for ever', async () => {
  const session = aSession();
  for (let n = 0; n < 5000; n += 1) session.skipped.set(`${session.dhr}:${n}`, randomBytes(32));
  const storage = storageWith({ session, archive: { entries: [] } });
  const keysOnDay = async (day: number) => {
    const now = day * 24 * 60 * 60_000;
    const device = await loadSenderDevice(storage, 'peer', 'device', now);
    await saveSenderDevices(storage, [{ peer: 'peer', deviceHex: 'device', device }], now);
    return Array.from(device?.session?.skipped.keys() ?? [], (id) => Number(id.split(':')[1]));
  };
  expect(await keysOnDay(100)).toHaveLength(5000);
  expect(await keysOnDay(113)).toHaveLength(5000);
  const left = await keysOnDay(114);
  expect([left.length, left[0]]).toEqual([2000, 3000]);
});
