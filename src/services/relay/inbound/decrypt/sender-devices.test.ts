import { expect, test } from 'vitest';
import { initRatchet, type RatchetSession } from '@/services/crypto';
import { randomBytes, x25519KeyPair } from '@/services/crypto/primitives';
import type { SessionArchive } from '@/services/e2ee/ratchet-store';
import { loadSenderDevice, type SessionStorage, saveSenderDevices } from './sender-devices';

const aSession = () =>
  initRatchet({ role: 'initiator', sk: randomBytes(32), peerDhPub: x25519KeyPair().publicKey });

test.each(['saveSession', 'bumpSessionGen'] as const)(
  'no session is lost when %s fails',
  async (step) => {
    const [former, fresh] = [aSession(), aSession()];
    const stored: { session: RatchetSession; archive: SessionArchive } = {
      session: former,
      archive: { currentId: 'former', entries: [] },
    };
    const storage: SessionStorage = {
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
