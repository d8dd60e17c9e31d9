import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { createGroupInviteState } from '@/services/groups/normal/group-invite-state';
import type { requireSession } from '@/services/store/signed-request';
import { createInviteExpirySaver } from './create-invite-expiry-saver';

const ME = canonicalDid('a'.repeat(32));
const TARGET = { selfDid: ME, groupId: '01'.repeat(16), ver: 2, isPrivate: false };

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

/** A store with one invite. It doesn't answer a write until `answer` is called. */
function setUp() {
  const store = { ver: 2, found: true, expiry: 0, revision: '9' };
  const writes: { expiry: number; answer: (error?: Error) => void }[] = [];
  const normal = {
    getInviteExpiry: vi.fn(async () => ({ ...store })),
    updateInviteExpiry: (_: string, ver: number, revision: string, expiry: number) =>
      new Promise<typeof store>((resolve, reject) => {
        const answer = (error?: Error) => {
          if (error) return reject(error);
          if (ver !== store.ver || revision !== store.revision) return reject(new Error('stale'));
          Object.assign(store, { expiry, revision: `${BigInt(revision) + 1n}` });
          resolve({ ...store });
        };
        writes.push({ expiry, answer });
      }),
  };
  const session = { did: ME, grant: { did: ME } };
  const shown = createGroupInviteState();
  const saver = createInviteExpirySaver({
    normal,
    shown,
    requireSession: (async () => session) as unknown as typeof requireSession,
  });
  const nextWrite = () => vi.waitFor(() => writes.shift() ?? Promise.reject(new Error('no write')));
  const isShown = () => shown.getGroupInviteExpiry(ME, TARGET.groupId, 2)?.expiry;
  return { ...saver, store, normal, session, nextWrite, isShown };
}

test('of several choices the last one wins, on top of what the first has written', async () => {
  const { saveGroupInviteExpiry, waitForGroupInviteExpiry, nextWrite, isShown, store } = setUp();
  const first = saveGroupInviteExpiry(TARGET, 100);
  const { answer } = await nextWrite();
  const second = saveGroupInviteExpiry(TARGET, 200);
  const third = saveGroupInviteExpiry(TARGET, 300);
  expect(await second).toBeUndefined();

  let isQuiet = false;
  const quiet = waitForGroupInviteExpiry(ME, TARGET.groupId).then(() => {
    isQuiet = true;
  });
  answer();
  expect(await first).toMatchObject({ expiry: 100, revision: '10' });
  expect(isQuiet).toBe(false);
  (await nextWrite()).answer();
  expect(await third).toMatchObject({ expiry: 300, revision: '11' });
  await quiet;
  expect([isShown(), store.expiry]).toEqual([300, 300]);
});

test('after a failure the screen shows what the store holds, and choices of then are refused', async () => {
  const { saveGroupInviteExpiry, nextWrite, normal, isShown } = setUp();
  const failed = saveGroupInviteExpiry(TARGET, 100);
  const { answer } = await nextWrite();
  const waiting = saveGroupInviteExpiry(TARGET, 200);
  let read = () => {};
  normal.getInviteExpiry.mockReturnValueOnce(
    new Promise((resolve) => {
      read = () => resolve({ ver: 2, found: true, expiry: 77, revision: '12' });
    }),
  );
  answer(new Error('offline'));
  await expect(waiting).rejects.toThrow('offline');
  await expect(saveGroupInviteExpiry(TARGET, 300)).rejects.toThrow('ERR_INVITE_REFRESHING');
  read();
  await expect(failed).rejects.toThrow('offline');
  expect(isShown()).toBe(77);
});

test.each([
  ['a newer invite', 'ERR_INVITE_VERSION_CHANGED', { store: { ver: 3 } }],
  ['another change', 'ERR_INVITE_CONFLICT', { expected: '8' }],
  ['another identity', 'ERR_IDENTITY_CHANGED', { session: { did: canonicalDid('b'.repeat(32)) } }],
  ['no sound time', 'ERR_INVALID_INVITE_EXPIRY', { expiry: -1 }],
])('writes nothing over %s', async (_, code, given: Record<string, unknown>) => {
  const { saveGroupInviteExpiry, store, session } = setUp();
  Object.assign(store, given.store);
  Object.assign(session, given.session);
  const { expiry = 100, expected } = given as { expiry?: number; expected?: string };
  await expect(saveGroupInviteExpiry(TARGET, expiry, expected)).rejects.toThrow(code);
});
