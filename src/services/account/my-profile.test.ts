import { expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { canonicalDid } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { avatarKey } from '@/services/avatar/avatar-ref';
import { createMyProfile, type MyProfile, mergeProfileByVersion } from './my-profile';
import type { FetchedProfile } from './profile-service';

const [ME, OTHER] = [canonicalDid('a'.repeat(32)), canonicalDid('b'.repeat(32))];
const PHOTO = avatarKey('1'.repeat(64));

function setUp(stored: MyProfile = {}, remote: MyProfile = {}) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const kv = new Map<string, unknown>([[`my-profile.${ME.slice(7)}`, stored]]);
  const put = async (_did: string, _profile: MyProfile, version: number) => ({
    ok: true as const,
    version,
  });
  const ports = {
    kvGet: async (key: string) => kv.get(key) ?? null,
    kvSet: async (key: string, value: unknown) => void kv.set(key, value),
    kvRemove: async (key: string) => void kv.delete(key),
    serverTimeNow: () => 100,
    fetchMyProfileFromServer: vi.fn(async (): Promise<FetchedProfile> => remote),
    pushProfile: vi.fn(put),
    pushAvatarProfileWithRetry: vi.fn(put),
    setUsernameOnNs: vi.fn(async () => ({ ok: true }) as const),
    clearOwnAvatarDisplay: vi.fn(async () => {}),
    rememberOwnAvatar: vi.fn(async () => {}),
  };
  const profile = createMyProfile(ports);
  const start = async () => {
    profile.loadMyProfileForDid(ME);
    await vi.waitFor(() => expect(profile.profileSnapshot()).toEqual(stored));
  };
  return { ...ports, ...profile, shown: profile.profileSnapshot, kv, start };
}

test.each<[string, MyProfile, MyProfile, MyProfile]>([
  ['newer', { nickname: 'A', avatarRef: 'a', version: 1 }, { version: 2 }, { version: 2 }],
  [
    'equal',
    { nickname: 'A', version: 2 },
    { nickname: 'B', username: 'b', version: 2 },
    { nickname: 'A', username: 'b', version: 2 },
  ],
  [
    'true after one from the future',
    { nickname: 'B', version: Number.MAX_SAFE_INTEGER },
    { nickname: 'A', version: 1 },
    { nickname: 'A', version: 1 },
  ],
  ['missing', { nickname: 'A', username: 'a' }, {}, { nickname: 'A', username: 'a' }],
  ['without the username', { nickname: 'A', username: 'a' }, { username: '' }, { nickname: 'A' }],
  [
    'newer than a nickname that is still to be sent',
    { nickname: 'A', isNicknameUnsent: true },
    { nickname: 'B', avatarRef: 'b', version: 2 },
    { nickname: 'A', avatarRef: 'b', version: 2, isNicknameUnsent: true },
  ],
])('takes from the servers a record that is %s', (_, local, remote, merged) => {
  expect(mergeProfileByVersion(local, remote)).toEqual(merged);
});

test('nicknames have room for 20 units, and every write is newer than the last', async () => {
  const { setMyNickname, pushProfile, shown, start } = setUp({ avatarRef: PHOTO, version: 200 });
  await start();
  expect(() => setMyNickname('😀'.repeat(11))).toThrow('昵称超过 20 个输入单位');
  setMyNickname(' Ann ');
  setMyNickname('Anna');
  await vi.waitFor(() => expect(shown().version).toBe(202));
  const sent = { nickname: 'Anna', avatarRef: PHOTO };
  expect(pushProfile.mock.calls).toEqual([
    [ME, sent, 201],
    [ME, sent, 202],
  ]);
  setMyNickname('  ');
  expect(shown().nickname).toBeUndefined();
});

test('a nickname that did not arrive is sent again, also after a restart', async () => {
  const before = setUp({ nickname: 'Ann', version: 1 });
  await before.start();
  before.pushProfile.mockRejectedValue(new CodedError('ERR_NETWORK'));
  before.setMyNickname('Anna');
  await vi.waitFor(() => expect(before.pushProfile).toHaveBeenCalled());

  const after = setUp(before.kv.get(`my-profile.${ME.slice(7)}`) as MyProfile, {
    nickname: 'Ann',
    version: 5,
  });
  await after.start();
  await after.hydrateMyProfileFromServer(ME);
  await vi.waitFor(() => expect(after.shown()).toEqual({ nickname: 'Anna', version: 100 }));
  await after.hydrateMyProfileFromServer(ME);
  expect(after.pushProfile).toHaveBeenCalledOnce();
});

test('what is changed before the stored profile is there doesn’t lose the rest of it', async () => {
  const { loadMyProfileForDid, setMyNickname, shown, kv } = setUp({
    username: 'ann',
    avatarRef: PHOTO,
  });
  loadMyProfileForDid(ME);
  setMyNickname('Ann');
  await vi.waitFor(() => expect(shown().username).toBe('ann'));
  const all = { nickname: 'Ann', username: 'ann', avatarRef: PHOTO };
  await vi.waitFor(() => expect(kv.get(`my-profile.${ME.slice(7)}`)).toMatchObject(all));
});

test('a picture counts once the server has it', async () => {
  const { setMyAvatarRef, start, shown, ...ports } = setUp({ version: 1 });
  await expect(setMyAvatarRef(ME, PHOTO)).rejects.toThrow('头像保存时未登录');
  await start();
  ports.pushAvatarProfileWithRetry.mockRejectedValueOnce(new CodedError('ERR_NETWORK'));
  await expect(setMyAvatarRef(ME, PHOTO)).rejects.toThrow('ERR_NETWORK');
  expect(shown()).toEqual({ version: 1 });

  await setMyAvatarRef(ME, PHOTO);
  expect(ports.rememberOwnAvatar).toHaveBeenCalledExactlyOnceWith(ME, PHOTO);
  await setMyAvatarRef(ME);
  expect(ports.pushAvatarProfileWithRetry.mock.lastCall?.[1]).toEqual({ avatarRef: '' });
  expect(ports.clearOwnAvatarDisplay).toHaveBeenCalledExactlyOnceWith(ME, false);

  ports.pushAvatarProfileWithRetry.mockResolvedValueOnce({ ok: true, version: 50 });
  await expect(setMyAvatarRef(ME, PHOTO)).rejects.toThrow('已有更新的本人资料');
});

test('a picture that a new device sets leaves the nickname that it hasn’t seen yet', async () => {
  const { setMyAvatarRef, start, shown, ...ports } = setUp({}, { nickname: 'Ann', version: 9 });
  await start();
  await setMyAvatarRef(ME, PHOTO);
  const sent = { nickname: 'Ann', avatarRef: PHOTO };
  expect(ports.pushAvatarProfileWithRetry.mock.lastCall?.[1]).toEqual(sent);
  expect(shown()).toMatchObject(sent);
});

test('nothing of one identity reaches the next', async () => {
  const { shown, ...profile } = setUp({ nickname: 'Ann' }, { nickname: 'Anna', version: 9 });
  await profile.start();
  const saving = profile.setMyAvatarRef(ME, PHOTO);
  const hydrating = profile.hydrateMyProfileFromServer(ME);
  profile.setMyNickname('Annie');
  profile.loadMyProfileForDid(OTHER);
  await expect(saving).rejects.toThrow('头像保存时身份已切换');
  await hydrating;
  expect(shown()).toEqual({});
  expect(profile.pushProfile).not.toHaveBeenCalled();
  // The picture was chosen by ME, but its upload ends after OTHER has signed in.
  await expect(profile.setMyAvatarRef(ME, PHOTO)).rejects.toThrow('头像保存时身份已切换');
  expect(await profile.profileOf(ME)).toMatchObject({ nickname: 'Annie' });

  profile.clearMyProfileForDid(ME);
  await vi.waitFor(() => expect(profile.kv.has(`my-profile.${ME.slice(7)}`)).toBe(false));
  expect(profile.clearOwnAvatarDisplay).toHaveBeenCalledExactlyOnceWith(ME, true);
});

test('a username counts once the name server has it', async () => {
  const { setMyUsername, setUsernameOnNs, start, shown } = setUp({ username: 'ann' });
  await start();
  expect(await setMyUsername(' @ann')).toEqual({ ok: true });
  expect(setUsernameOnNs).not.toHaveBeenCalled();
  const conflict = { ok: false, reason: 'conflict' };
  setUsernameOnNs.mockResolvedValueOnce(conflict as never);
  expect(await setMyUsername('ben')).toEqual(conflict);
  expect(shown().username).toBe('ann');
  await setMyUsername('');
  expect(shown().username).toBeUndefined();
});

test('a new device sends no picture before it knows the nickname', async () => {
  const { fetchMyProfileFromServer, setMyAvatarRef, pushAvatarProfileWithRetry, start } = setUp();
  await start();
  fetchMyProfileFromServer.mockResolvedValueOnce({ isUnanswered: true });
  await expect(setMyAvatarRef(ME, PHOTO)).rejects.toMatchObject({ code: 'ERR_NETWORK' });
  fetchMyProfileFromServer.mockResolvedValueOnce({ nickname: 'Ann', version: 5 });
  await setMyAvatarRef(ME, PHOTO);
  const sent = { nickname: 'Ann', avatarRef: PHOTO };
  expect(pushAvatarProfileWithRetry.mock.calls).toMatchObject([[ME, sent, 100, {}]]);
});

test('a username stays when an answer from before it comes late', async () => {
  const profile = setUp({ nickname: 'Ann' });
  await profile.start();
  const answer = createDeferred<MyProfile>();
  profile.fetchMyProfileFromServer.mockReturnValue(answer.promise);
  const hydrated = profile.hydrateMyProfileFromServer(ME);
  await profile.setMyUsername('ann');
  answer.resolve({ nickname: 'Ann', username: '' });
  await hydrated;
  expect(profile.shown().username).toBe('ann');
});
