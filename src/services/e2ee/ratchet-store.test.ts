import { beforeEach, describe, expect, test, vi } from 'vitest';
import { configureMessageDeps } from '@/core/message-deps';
import { initRatchet, type RatchetSession, ratchetEncrypt } from '@/services/crypto';
import { randomBytes, x25519KeyPair } from '@/services/crypto/primitives';
import * as store from './ratchet-store';

const PEER = '00'.repeat(16);
const DEVICE = '11'.repeat(16);
const PLACE = `0123456789abcdef.${PEER}.${DEVICE}`;
const DAY_MS = 24 * 60 * 60_000;

const kv = new Map<string, unknown>();
const secure = new Map<string, string>();
let failure: Error | undefined;

const secureStep =
  <Args extends unknown[], Result>(step: (...args: Args) => Result) =>
  async (...args: Args): Promise<Result> => {
    if (failure) throw failure;
    return step(...args);
  };

beforeEach(() => {
  kv.clear();
  secure.clear();
  failure = undefined;
  store.setLocalSessionTag('0123456789abcdef0123');
  configureMessageDeps({
    kv: {
      get: async (key) => kv.get(key) ?? null,
      set: async (key, value) => void kv.set(key, value),
      remove: async (key) => void kv.delete(key),
      keysWithPrefix: async () => [],
      removeMany: async () => {},
    },
    secure: {
      get: secureStep((key: string) => secure.get(key) ?? null),
      set: secureStep((key: string, text: string) => void secure.set(key, text)),
      remove: secureStep((key: string) => void secure.delete(key)),
    },
  });
});

/** A session in which every field is set, except the optional `highestSeq`. */
function aSession(): RatchetSession {
  const session = initRatchet({
    role: 'initiator',
    sk: randomBytes(32),
    peerDhPub: x25519KeyPair().publicKey,
  });
  ratchetEncrypt(session, new Uint8Array());
  session.ckr = randomBytes(32);
  session.skipped.set(`${session.dhr}:0`, randomBytes(32));
  return session;
}

const save = (session: RatchetSession) => store.saveSession(PEER, DEVICE, session);
const load = () => store.loadSession(PEER, DEVICE);

describe('the session', () => {
  test('comes back as it was kept, in the same text', async () => {
    const session = aSession();
    await save(session);
    const text = secure.get(`dr.session.v1.${PLACE}`) as string;
    expect(await load()).toEqual(session);
    expect(Object.keys(JSON.parse(text)).join()).toBe('dhs,dhr,rk,cks,ckr,ns,nr,pn,skipped');
    expect(JSON.stringify(store.serializeSession((await load()) as RatchetSession))).toBe(text);
  });

  test('belongs to one identity of the phone', async () => {
    const saving = save(aSession());
    store.setLocalSessionTag('0123456');
    await saving;
    expect(await store.readSession(PEER, DEVICE)).toEqual({ state: 'none', session: null });
    store.setLocalSessionTag('0123456789abcdef');
    expect(await store.readSession(PEER, DEVICE)).toMatchObject({ state: 'have' });
  });

  test('is there but out of reach while the phone is locked', async () => {
    await save(aSession());
    failure = new Error('User interaction is not allowed.');
    const unavailable = expect.objectContaining({
      name: 'SessionStoreUnavailable',
      message: 'session store unavailable: User interaction is not allowed.',
    });
    for (const operation of [
      load(),
      save(aSession()),
      store.loadArchive(PEER, DEVICE),
      store.loadPendingInit(PEER, DEVICE),
      store.retireSession(PEER, DEVICE, 0),
    ]) {
      await expect(operation).rejects.toEqual(unavailable);
    }
    expect(await store.readSession(PEER, DEVICE)).toEqual({ state: 'unavailable', session: null });
    expect(await store.loadSessionGen(PEER, DEVICE)).toBe(0);
  });

  test('counts as none when it is lost or damaged', async () => {
    secure.set(`dr.session.v1.${PLACE}`, '{');
    expect(await load()).toBeNull();

    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    failure = new Error('Key was invalidated');
    expect(await load()).toBeNull();
    expect(warn).toHaveBeenCalledOnce();
    warn.mockRestore();
  });
});

describe('a retired session', () => {
  test('waits in the archive for late messages, with the four newest', async () => {
    const sessions = [aSession(), aSession(), aSession(), aSession(), aSession()];
    for (const [day, session] of sessions.entries()) {
      await save(session);
      await store.retireSession(PEER, DEVICE, day * DAY_MS);
    }
    expect(await load()).toBeNull();
    expect(await store.loadSessionGen(PEER, DEVICE)).toBe(5);

    const archive = await store.loadArchive(PEER, DEVICE);
    expect(archive.entries.map(({ gen }) => gen)).toEqual([4, 3, 2, 1]);
    expect(archive.entries[0]?.s).toEqual(sessions[4]);
    expect(store.pruneArchive(archive.entries, 17 * DAY_MS).map(({ gen }) => gen)).toEqual([4]);
  });

  test('takes the id of its handshake along', async () => {
    await store.saveArchive(PEER, DEVICE, { currentId: 'ek', entries: [] });
    await save(aSession());
    await store.retireSession(PEER, DEVICE, 0);
    const { currentId, entries } = await store.loadArchive(PEER, DEVICE);
    expect(currentId).toBeUndefined();
    expect(entries).toMatchObject([{ id: 'ek', gen: 0 }]);

    await store.saveArchive(PEER, DEVICE, { entries: [] });
    expect(secure.size).toBe(0);
  });
});

test('a pending handshake lasts as long as the session that it opened', async () => {
  const handshake = { ikPub: 'ik', ekPub: 'ek', opkPub: null };
  const session = aSession();
  await save(session);
  await store.savePendingInit(PEER, DEVICE, handshake, session);
  expect(await store.loadPendingInit(PEER, DEVICE)).toEqual(handshake);
  await save(aSession());
  expect(await store.loadPendingInit(PEER, DEVICE)).toBeNull();

  await store.savePendingInit(PEER, DEVICE, handshake);
  expect(await store.loadPendingInit(PEER, DEVICE)).toEqual(handshake);
  await store.clearSession(PEER, DEVICE);
  expect(await store.loadPendingInit(PEER, DEVICE)).toBeNull();
});

test.each([-3, '2', null])('a generation of %o reads as 0', async (stored) => {
  kv.set(`dr.gen.v1.${PLACE}`, stored);
  expect(await store.bumpSessionGen(PEER, DEVICE)).toBe(1);
});

test('the progress of eight chains stays, and the cutoff for good', async () => {
  expect(await store.migrationCutoff(PEER, DEVICE)).toBeUndefined();
  await store.savePeerSeq(PEER, DEVICE, 41);
  expect(await store.migrationCutoff(PEER, DEVICE)).toBe(41);
  await store.savePeerSeq(PEER, DEVICE, 50);
  expect(await store.migrationCutoff(PEER, DEVICE)).toBe(41);
  expect(await store.readPeerSeq(PEER, DEVICE)).toBe(50);

  for (const chain of 'abcdefgha') await store.saveChainProgress(PEER, DEVICE, chain, 2);
  await store.saveChainProgress(PEER, DEVICE, 'i', 1);
  const progress = await store.loadChainProgress(PEER, DEVICE);
  expect(Object.keys(progress).join('')).toBe('#cutbcdefghi');
});

test('of chains that make room, it stays known how far their messages opened', async () => {
  for (const [index, chain] of [...'abcdefghij'].entries()) {
    await store.saveChainProgress(PEER, DEVICE, chain, 1, 10 + index);
  }
  await store.saveChainProgress(PEER, DEVICE, 'j', 2, 3);
  const progress = await store.loadChainProgress(PEER, DEVICE);
  const marks = [...'abcjz'].map((chain) => store.openedUpTo(progress, chain));
  expect(marks).toEqual([11, 11, 12, 19, 11]);
  expect(progress).not.toHaveProperty('#a');
});
