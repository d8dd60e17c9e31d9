import { type Did, didHex } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { identityFieldLength, NICKNAME_MAX_UNITS } from '@/lib/identity-field';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { createQueue } from '@/lib/queue';
import { receivedName } from '@/lib/received-name';
import { NOBODY, receivedText } from '@/lib/received-values';
import { createSnapshot } from '@/lib/snapshot';
import { isAvatarKey, receivedAvatar } from '@/services/avatar/avatar-ref';
import { isFromFuture } from '@/services/chat/display-time';
import { logRefusal } from '@/services/http/refusals';
import type { NameOutcome } from '@/services/name/name-gateway';
import type * as server from './profile-service';

/** The public names and picture of one of the user's identities. */
export interface MyProfile {
  nickname?: string;
  username?: string;
  avatarRef?: string;
  /** The version of the server's record that matches this profile. */
  version?: number;
  /**
   * Set until the server has accepted the nickname. The nickname in the server's record is ignored
   * until then.
   */
  isNicknameUnsent?: true;
}

interface MyProfilePorts
  extends Pick<
    typeof server,
    'fetchMyProfileFromServer' | 'pushAvatarProfileWithRetry' | 'pushProfile' | 'setUsernameOnNs'
  > {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  kvRemove(key: string): Promise<void>;
  serverTimeNow(): number;
  clearOwnAvatarDisplay(did: Did, removeFiles?: boolean): Promise<void>;
  rememberOwnAvatar(did: Did, avatarRef: string): Promise<void>;
}

const NOTHING: MyProfile = {};

/** The profile of the signed-in identity, on this device and on the servers. */
export function createMyProfile(ports: MyProfilePorts) {
  const profile = createSnapshot(NOTHING);
  /** The identity whose profile is loaded. */
  let owner: Did = NOBODY;
  /** Grows whenever a profile is loaded, so that unfinished work on the previous one stops. */
  let loads = 0;
  /** Grows with each new username, so that earlier requests can't bring back the old one. */
  let renames = 0;
  let reading: Promise<void> | undefined;
  const storing = createQueue();
  const pushing = createKeyedQueue();

  function load(did: Did): void {
    loads += 1;
    owner = did;
    profile.set(NOTHING);
    reading = did ? restore(did) : undefined;
  }

  async function restore(did: Did): Promise<void> {
    const isCurrent = whileLoaded();
    const stored = await ports
      .kvGet(keyOf(did))
      .then(readProfile)
      .catch((error) => {
        if (!(error instanceof SyntaxError)) logFailure('[my-profile] 读取本地资料失败:')(error);
      });
    if (!isCurrent() || !stored) return;
    // Changes made while the profile was loading are newer than the stored one, even if they
    // removed a field.
    const changed = profile.get();
    profile.set({ ...stored, ...changed });
    if (changed !== NOTHING) store();
  }

  function whileLoaded(): () => boolean {
    const begun = loads;
    return () => loads === begun;
  }

  function change(part: MyProfile): void {
    profile.set({ ...profile.get(), ...part });
    store();
  }

  function store(): void {
    if (!owner) return;
    const key = keyOf(owner);
    const record = profile.get();
    storing(() => ports.kvSet(key, record)).catch(logFailure('[my-profile] 本地资料保存失败:'));
  }

  const clearAvatarDisplay = (did: Did, removeFiles: boolean) =>
    ports
      .clearOwnAvatarDisplay(did, removeFiles)
      .catch(logFailure('[my-profile] 清理头像展示缓存失败:'));

  /**
   * Returns the version for the next profile that is sent to the server. It is higher than the last
   * known one, even if the clock of this device is slow.
   */
  const nextVersion = (): number =>
    Math.max(ports.serverTimeNow(), (profile.get().version ?? 0) + 1);

  /**
   * Returns what changes in the profile once the server has this nickname: it counts as sent,
   * unless the user has changed it again.
   */
  const afterWriting = (nickname: string | undefined): MyProfile =>
    profile.get().nickname === nickname ? { isNicknameUnsent: undefined } : {};

  async function takeServerRecord(did: Did): Promise<{ isUnanswered?: true }> {
    const localRead = did === owner ? reading : undefined;
    const begun = renames;
    const { isUnanswered, ...remote } = await ports.fetchMyProfileFromServer(did);
    await localRead;
    if (did && did === owner) {
      merge(did, begun === renames ? remote : { ...remote, username: undefined });
    }
    return { isUnanswered };
  }

  function merge(did: Did, remote: MyProfile): void {
    const local = profile.get();
    const merged = mergeProfileByVersion(local, remote);
    if (FIELDS.every((field) => merged[field] === local[field])) return;
    if (merged.avatarRef !== local.avatarRef && !isAvatarKey(merged.avatarRef)) {
      void clearAvatarDisplay(did, false);
    }
    change(merged);
  }

  /**
   * Loads the profile from the server before the first write, and fails if there is no answer.
   * Otherwise, a new picture would remove the nickname, because the two are always sent together.
   */
  async function beforeWriting(did: Did): Promise<void> {
    await reading;
    if (profile.get().version !== undefined) return;
    const { isUnanswered } = await takeServerRecord(did);
    if (isUnanswered) throw new CodedError('ERR_NETWORK', '网络请求失败');
  }

  /** Waits for earlier writes to the server, then sends the profile as it is at that time. */
  function pushNickname(isStillNeeded: () => boolean): void {
    const did = owner;
    const isCurrent = whileLoaded();
    pushing(did, async () => {
      if (isCurrent()) await beforeWriting(did);
      if (!isCurrent() || !isStillNeeded()) return;
      const { nickname, avatarRef } = profile.get();
      const { version } = await ports.pushProfile(did, { nickname, avatarRef }, nextVersion());
      if (!isCurrent()) return;
      const held = profile.get().version ?? 0;
      change({ ...afterWriting(nickname), version: Math.max(held, version) });
    }).catch(logRefusal('[my-profile] 资料回写失败:'));
  }

  async function pushAvatar(did: Did, ref: string | undefined, isCurrent: () => boolean) {
    const checkCurrent = () => {
      if (!isCurrent()) throw new Error('头像保存时身份已切换');
    };
    checkCurrent();
    await beforeWriting(did);
    checkCurrent();
    const { nickname } = profile.get();
    const { version } = await ports.pushAvatarProfileWithRetry(
      did,
      { nickname, avatarRef: ref ?? '' },
      nextVersion(),
      isCurrent,
    );
    checkCurrent();
    if ((profile.get().version ?? 0) > version) throw new Error('已有更新的本人资料');

    if (!isAvatarKey(ref)) void clearAvatarDisplay(did, false);
    change({ ...afterWriting(nickname), avatarRef: ref, version });
    if (isAvatarKey(ref)) {
      ports.rememberOwnAvatar(did, ref).catch(logFailure('[my-profile] 本人头像缓存指针保存失败:'));
    }
  }

  return {
    subscribe: profile.subscribe,
    profileSnapshot: profile.get,

    /**
     * Starts to load an identity's profile, and returns before it is loaded. An empty argument
     * unloads the profile.
     */
    loadMyProfileForDid: load,

    /**
     * Changes the nickname on this device at once, and sends it to the server in the background.
     * It becomes what others would read. Throws if the name is too long.
     */
    setMyNickname(text?: string): void {
      const nickname = receivedName(text) || undefined;
      if (nickname && identityFieldLength(nickname) > NICKNAME_MAX_UNITS) {
        throw new Error(`昵称超过 ${NICKNAME_MAX_UNITS} 个输入单位`);
      }
      change({ nickname, isNicknameUnsent: owner ? true : undefined });
      if (owner) pushNickname(() => true);
    },

    /**
     * Changes the picture after the server has accepted it. Rejects if `did` is no longer
     * signed in, because another identity may have signed in during the upload.
     */
    async setMyAvatarRef(did: Did, avatarRef?: string): Promise<void> {
      if (!owner) throw new Error('头像保存时未登录');
      if (did !== owner) throw new Error('头像保存时身份已切换');
      const isCurrent = whileLoaded();
      await pushing(did, () => pushAvatar(did, avatarRef || undefined, isCurrent));
    },

    /**
     * Changes the username on the server, and on this device only if the server has accepted it.
     */
    async setMyUsername(text?: string): Promise<NameOutcome> {
      const username = text?.trim().replace(/^@/, '') || undefined;
      const held = profile.get().username;
      if (username === held) return { ok: true };
      const isCurrent = whileLoaded();
      const outcome: NameOutcome = owner
        ? await ports.setUsernameOnNs(owner, held, username)
        : { ok: true };
      if (outcome.ok && isCurrent()) {
        renames += 1;
        change({ username });
      }
      return outcome;
    },

    /** Loads other devices' changes, and sends a nickname that the server doesn't have yet. */
    async hydrateMyProfileFromServer(did: Did): Promise<void> {
      await takeServerRecord(did);
      const isUnsent = () => profile.get().isNicknameUnsent === true;
      if (did === owner && isUnsent()) pushNickname(isUnsent);
    },

    /** Reads the stored profile of any identity on this device, not only of the signed-in one. */
    async profileOf(did: Did): Promise<MyProfile> {
      const stored = did && (await ports.kvGet(keyOf(did)).catch(() => null));
      return readProfile(stored) ?? NOTHING;
    },

    /** Deletes the stored profile of an identity that is being removed from this device. */
    clearMyProfileForDid(did: Did): void {
      // Waits for writes that are still running, because they would save the record again.
      storing(() => ports.kvRemove(keyOf(did))).catch(() => {});
      void clearAvatarDisplay(did, true);
      if (did === owner) load(NOBODY);
    },
  };
}

const FIELDS = ['nickname', 'username', 'avatarRef', 'version'] as const;

/**
 * Takes nickname and picture from the newer profile, but keeps a nickname that wasn't sent yet. The
 * username is the server's, unless that is unknown. Versions are times. A local version in the
 * future is ignored, because otherwise the server's profile would never count as newer.
 */
export function mergeProfileByVersion(local: MyProfile, remote: MyProfile): MyProfile {
  const { version = 0 } = local;
  const isNewer = (remote.version ?? 0) > (isFromFuture(version) ? 0 : version);
  const newer = isNewer ? remote : local;
  return {
    ...local,
    nickname: local.isNicknameUnsent ? local.nickname : newer.nickname,
    avatarRef: newer.avatarRef,
    version: newer.version,
    username: (remote.username ?? local.username) || undefined,
  };
}

const keyOf = (did: Did): string => `my-profile.${didHex(did)}`;

/**
 * Reads a stored profile. Its values are checked, because some of them were received from a server.
 */
function readProfile(stored: unknown): MyProfile | null {
  if (typeof stored !== 'object' || !stored) return null;
  const profile: MyProfile = stored;
  return {
    ...profile,
    nickname: receivedName(profile.nickname) || undefined,
    username: receivedText(profile.username),
    avatarRef: receivedAvatar(profile.avatarRef),
  };
}
