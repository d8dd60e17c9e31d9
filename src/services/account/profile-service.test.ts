import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { StoreProfile } from '@/services/contacts/contact-types';
import { ServiceError } from '@/services/http/service-error';
import type { NameCard } from '@/services/name/name-gateway';
import { createProfileService } from './profile-service';

const ME = canonicalDid('00112233445566778899aabbccddeeff');
const busy = new ServiceError('ERR_SERVER', '', 503);
const refused = new ServiceError('ERR_BAD_REQUEST', '', 400);

function setUp(held: Partial<StoreProfile> = {}, card: Partial<NameCard> | null = null) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const stored = { did: ME, exists: Object.keys(held).length > 0, ...held };
  const ok = async () => ({ ok: true }) as const;
  const ports = {
    putProfile: vi.fn(async (_: object, version = 0) => ({ ok: true as const, version })),
    getProfileStrict: vi.fn(async () => stored),
    resolveIdentity: vi.fn(async () => card && { did: ME, ...card }),
    ...{ claimUsername: vi.fn(ok), renameUsername: vi.fn(ok), releaseUsername: vi.fn(ok) },
    pause: vi.fn(async () => {}),
  };
  return { ...ports, service: createProfileService(ports) };
}

test.each([
  ['arrived all the same', busy, { avatarRef: 'a', version: 9 }, 1, { ok: true, version: 9 }],
  ['is refused', refused, {}, 1, refused],
  ['is lost twice', busy, { avatarRef: 'b', version: 3 }, 2, busy],
  ['is older than that of another device', busy, { avatarRef: 'b', version: 9 }, 1, /其他设备/],
])('a picture whose write %s', async (_, failure, held, writes, result) => {
  const { service, putProfile } = setUp(held);
  putProfile.mockRejectedValue(failure);
  const push = service.pushAvatarProfileWithRetry(ME, { avatarRef: 'a' }, 5, () => true);
  if (result instanceof RegExp) await expect(push).rejects.toThrow(result);
  else if (result instanceof Error) await expect(push).rejects.toBe(result);
  else expect(await push).toEqual(result);
  expect(putProfile).toHaveBeenCalledTimes(writes);
});

test('a removed picture is known by its absence, and nothing is written after a switch', async () => {
  const { service, putProfile } = setUp({ version: 5 });
  putProfile.mockRejectedValue(busy);
  const removal = service.pushAvatarProfileWithRetry(ME, { avatarRef: '' }, 5, () => true);
  expect(await removal).toEqual({ ok: true, version: 5 });
  await expect(service.pushAvatarProfileWithRetry(ME, {}, 5, () => false)).rejects.toThrow('切换');
  expect(putProfile).toHaveBeenCalledOnce();
});

test('the store knows nickname and picture best, the name server the username', async () => {
  const { service, resolveIdentity, getProfileStrict } = setUp(
    { nickname: 'Ann', username: 'old', version: 3 },
    { nickname: 'A.', username: 'ann', avatarRef: 'a' },
  );
  const profile = { nickname: 'Ann', username: 'ann', avatarRef: 'a', version: 3 };
  expect(await service.fetchMyProfileFromServer(ME)).toEqual(profile);
  expect(await setUp({}, {}).service.fetchMyProfileFromServer(ME)).toEqual({ username: '' });
  resolveIdentity.mockRejectedValue(busy);
  expect(await service.fetchMyProfileFromServer(ME)).toMatchObject({ username: 'old' });
  getProfileStrict.mockRejectedValue(busy);
  expect(await service.fetchMyProfileFromServer(ME)).toEqual({ isUnanswered: true });
});

test.each([
  ['a first name', null, undefined, ' @ann ', 'claimUsername', 'ann'],
  ['another name', { username: 'ann' }, undefined, 'Ann', 'renameUsername', 'Ann'],
  ['another name than the one known here', null, 'ann', 'ben', 'renameUsername', 'ben'],
  ['the same name', { username: 'ann' }, 'old', '@ann', null, null],
  ['no name any more', { username: 'ann' }, 'ann', '', 'releaseUsername', undefined],
  ['still no name', null, undefined, '', null, null],
] as const)('asks for %s', async (_, card, held, wanted, asked, name) => {
  const { service, ...ports } = setUp({}, card);
  expect(await service.setUsernameOnNs(ME, held, wanted)).toEqual({ ok: true });
  for (const call of ['claimUsername', 'renameUsername', 'releaseUsername'] as const) {
    const expected = call === asked ? [name === undefined ? [ME] : [ME, name]] : [];
    expect(ports[call].mock.calls).toEqual(expected);
  }
});
