import { serverTimeNow } from '@/core/server-clock';
import { receivedUsername } from '@/lib/contacts/username-status';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { receivedName } from '@/lib/received-name';
import { receivedInteger } from '@/lib/received-values';
import { receivedAvatar } from '@/services/avatar/avatar-ref';
import { did16 } from '@/services/e2ee/device-signer';
import type { ServiceError } from '@/services/http/service-error';
import { b64ToHex } from '@/services/store/bytes';
import { postStore, u64BE } from '@/services/store/signed-request';
import { resolveStoreForDid } from '@/services/store/store-route';
import { wireDid } from '@/services/store/wire-did';
import type { StoreProfile } from './contact-types';
import { proofOf, relationSession } from './request-parts';

// This file asks stores for public profiles, for up to `BATCH_PROFILE_LIMIT` people at once.

export const BATCH_PROFILE_LIMIT = 500;

const PATIENT_MS = 20_000;

interface WireProfile {
  found?: boolean;
  profile?: { username?: string; nickname?: string; avatarUrl?: string; version?: string };
}

export class BatchProfileUnavailable extends CodedError {
  override name = 'BatchProfileUnavailable';

  constructor() {
    super('ERR_BATCH_PROFILE_UNAVAILABLE', 'store 未提供 /v1/profile/batch-get（端点尚未部署）');
  }
}

/** Requests a person's profile. Rejects if the store can't be reached. */
export async function getProfileStrict(did: Did, timeoutMs = 5000): Promise<StoreProfile> {
  const store = await resolveStoreForDid(did);
  const body = { did: wireDid(did) };
  return profileFrom(
    did,
    await postStore<WireProfile>('getProfile', store, '/v1/profile/get', body, true, timeoutMs),
  );
}

/** If the store can't be reached, the person counts as having no profile. */
export const getProfile = (did: Did): Promise<StoreProfile> =>
  getProfileStrict(did, PATIENT_MS).catch(() => ({ did, exists: false }));

/**
 * Saves the user's own profile. Without `avatarRef`, the picture stays. An empty `avatarRef`
 * removes it. The store ignores outdated versions.
 */
export async function putProfile(
  { did, nickname = '', avatarRef }: { did: Did; nickname?: string; avatarRef?: string },
  version = serverTimeNow(),
): Promise<{ ok: true; version: number }> {
  const session = await relationSession();
  if (bodyOf(session.did) !== bodyOf(did)) throw new Error('store 资料:设备会话与目标身份不一致');
  if (!Number.isSafeInteger(version) || version <= 0) throw new Error('store 资料:版本号无效');

  await postStore('putProfile', await resolveStoreForDid(session.did), '/v1/profile/put', {
    profile: { did: wireDid(did), nickname, avatarUrl: avatarRef, version: `${version}` },
    ...proofOf(session, 'quenda:profile-put:v1', did16(did), u64BE(version)),
  });
  return { ok: true, version };
}

/** Asks one store for the profiles that it keeps. Returns them by lower-case hexadecimal DID. */
export async function batchGetProfiles(
  baseUrl: string,
  dids: readonly Did[],
): Promise<Map<DidHex, StoreProfile>> {
  const wanted = [...new Set(dids)];
  if (wanted.length === 0) return new Map();
  if (wanted.length > BATCH_PROFILE_LIMIT) throw new CodedError('ERR_BATCH_TOO_LARGE');

  const { views = [] } = await postStore<{ views: (WireProfile & { did?: string })[] }>(
    'batchGetProfile',
    baseUrl,
    '/v1/profile/batch-get',
    { dids: wanted.map(wireDid) },
  ).catch((error: ServiceError) => {
    throw error.status === 404 ? new BatchProfileUnavailable() : error;
  });

  const profiles = new Map<DidHex, StoreProfile>();
  for (const [place, view] of views.entries()) {
    const did = wanted[place];
    const expected = did && bodyOf(did);
    const found = b64ToHex(view.did ?? '');
    if (!expected || found !== expected) {
      const difference = `期望 ${expected?.slice(0, 8)} 得 ${found.slice(0, 8)}`;
      console.warn(`[relation] 批量资料第 ${place} 项与请求不同序,已丢弃(${difference})`);
      continue;
    }
    const profile = profileFrom(did, view);
    if (profile.exists) profiles.set(expected, profile);
  }
  return profiles;
}

function profileFrom(did: Did, { found, profile }: WireProfile): StoreProfile {
  if (found !== true || !profile) return { did, exists: false };
  return {
    did,
    exists: true,
    username: receivedUsername(profile.username),
    nickname: receivedName(profile.nickname),
    avatarRef: receivedAvatar(profile.avatarUrl),
    version: receivedInteger(profile.version, { least: 1 }),
  };
}
