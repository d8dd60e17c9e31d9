import { AsyncLocalStorage } from 'node:async_hooks';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { startPhone } from '../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../localnet/network';

// Runs the app's services against the servers of the local network, which check each request.

let network: LocalNetwork;

beforeAll(async () => {
  network = await startLocalNetwork();
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterAll(() => network.stop());

const GROUP = '00112233445566778899aabbccddeeff';
const BEN = canonicalDid('b'.repeat(32));
const PNG = Uint8Array.from(
  atob(
    'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAAEElEQVR42mP438AAQQxwFgBf0gj7ZoGl2gAAAABJRU5ErkJggg==',
  ),
  (byte) => byte.charCodeAt(0),
);

const power = new AsyncLocalStorage<{ isOn: boolean }>();

/**
 * Runs a task and then switches the phone off: work that the task has left running no longer
 * reaches servers or storage.
 */
async function switchOffAfter(task: () => Promise<void>): Promise<void> {
  const phone = { isOn: true };
  await power.run(phone, task);
  phone.isOn = false;
}

/** Starts a new phone, or continues with the data of one that was switched off. */
async function signIn(folder?: string) {
  const phone = await startPhone(network.config, folder, (work) =>
    power.getStore()?.isOn === false ? new Promise(() => {}) : work(),
  );
  const did = await phone.enter('ann@example.com');

  const [body, profile, prefs, privacy, notes, { sessionIdOf }, { fileSystem }, avatars, display] =
    [
      did.replace('did:zq:', ''),
      await import('@/state/my-profile'),
      await import('@/state/conv-prefs'),
      await import('@/state/privacy-prefs'),
      await import('@/services/account/group-notes'),
      await import('./conv-prefs/conv-session-id'),
      await import('@/platform/storage/file-system'),
      await import('@/services/avatar/avatar-files'),
      await import('@/services/account/account-settings'),
    ];
  profile.loadMyProfileForDid(canonicalDid(body));
  await prefs.loadConvPrefsForDid(did);

  const restore = async () => {
    await profile.hydrateMyProfileFromServer(did);
    await privacy.hydratePrivacyPrefs(did);
    await notes.hydrateGroupNote(did, GROUP);
    await prefs.syncConvPrefs();
  };
  return {
    ...{ ...profile, ...prefs, ...privacy, ...notes, ...avatars, ...display },
    ...{ did, body, folder: phone.folder, fileSystem, restore },
    withBen: sessionIdOf({ kind: 'direct', peerDid: BEN }, did) ?? '',
    inGroup: sessionIdOf({ kind: 'group', groupId: GROUP }, did) ?? '',
  };
}

test('a fresh install gets back the profile and all settings', async () => {
  const old = await signIn();
  await old.restore();
  expect(await old.setMyUsername(' @AnnB9 ')).toEqual({ ok: true });
  old.setMyNickname('Ann');
  const photo = `${old.fileSystem.cacheFolder}photo.png`;
  old.fileSystem.write(photo, PNG);
  const avatarRef = await old.uploadAvatar(photo, old.did);
  await old.setMyAvatarRef(old.did, avatarRef);
  expect(await old.updatePrivacyPrefs({ whoCanCall: 'allowlist', callAllowlist: [BEN] })).toBe(
    true,
  );
  expect(await old.updatePrivacyPrefs({ hideReadReceipt: true })).toBe(true);
  old.setPinned(old.withBen, true);
  old.setMuted(old.inGroup, true);
  old.advanceReadWatermark(old.withBen, 1234);
  await old.setGroupNote(old.did, GROUP, 'Bring the tent');
  await old.updateAccountSettings(old.did, ({ blob }) => ({ blob: { ...blob, theme: 'dark' } }));
  await old.restore();

  const fresh = await signIn();
  expect(fresh.did).toBe(old.did);
  expect(fresh.profileSnapshot()).toEqual({});
  await fresh.restore();
  expect(fresh.profileSnapshot()).toMatchObject({ username: 'AnnB9', nickname: 'Ann', avatarRef });
  const picture = await fresh.prepareAvatarFile(fresh.body, avatarRef);
  expect(fresh.fileSystem.read(picture)).toEqual(PNG);
  expect(fresh.getPrivacyPrefsSnapshot()).toMatchObject({
    whoCanCall: 'allowlist',
    callAllowlist: [BEN],
    hideReadReceipt: true,
  });
  expect(fresh.getPref(fresh.withBen)).toMatchObject({ pinned: true, readWatermark: 1234 });
  expect(fresh.isConvMuted(fresh.inGroup)).toBe(true);
  await vi.waitFor(() => expect(fresh.getGroupNote(GROUP)).toBe('Bring the tent'));
  expect((await fresh.readAccountSettings(fresh.did)).blob).toEqual({ theme: 'dark' });
});

test('what was changed without a connection arrives after a restart', async () => {
  const before = await signIn();
  await before.restore();
  vi.stubGlobal('fetch', async () => {
    throw new TypeError('offline');
  });
  await switchOffAfter(async () => {
    before.setMyNickname('Anna');
    before.setMuted(before.withBen, true);
    before.setPinned(before.inGroup, true);
    await before.setGroupNote(before.did, GROUP, 'Bring two tents');
    await before.restore();
  });

  // While the first device is off, another one of the same identity changes the profile and a
  // chat's settings too.
  const other = await signIn();
  await other.restore();
  await other.setMyAvatarRef(other.did, 'builtin:mood-01');
  other.advanceReadWatermark(other.withBen, 5000);
  other.advanceReadWatermark(other.withBen, 6000);
  await other.restore();

  const restarted = await signIn(before.folder);
  await restarted.resumePendingGroupNotes(restarted.did, [GROUP]);
  await restarted.restore();
  await restarted.restore();
  const fresh = await signIn();
  await vi.waitFor(async () => {
    await fresh.restore();
    expect(fresh.profileSnapshot().nickname).toBe('Anna');
    expect(fresh.getGroupNote(GROUP)).toBe('Bring two tents');
  });
  for (const phone of [restarted, fresh]) {
    expect(phone.profileSnapshot().avatarRef).toBe('builtin:mood-01');
    expect(phone.getPref(phone.withBen)).toMatchObject({ muted: true, readWatermark: 6000 });
    expect(phone.getPref(phone.inGroup)).toMatchObject({ pinned: true, muted: true });
  }
});
