import type { Did } from '@/lib/did';
import { pause as realPause } from '@/lib/wait';
import type { StoreProfile } from '@/services/contacts/contact-types';
import { getProfileStrict, putProfile } from '@/services/contacts/profile-requests';
import { isPassing, logRefusal } from '@/services/http/refusals';
import * as names from '@/services/name/name-gateway';
import type { MyProfile } from './my-profile';

const READ_MS = 20_000;
const READ_BACK_MS = 5000;
const RETRY_AFTER_MS = 1000;

type Presented = Pick<MyProfile, 'nickname' | 'avatarRef'>;
/** `isUnanswered`: the store didn't answer, so the identity may have a nickname and a picture. */
export type FetchedProfile = MyProfile & { isUnanswered?: true };
type Written = Awaited<ReturnType<typeof putProfile>>;

interface ProfileServicePorts
  extends Pick<
    typeof names,
    'claimUsername' | 'renameUsername' | 'releaseUsername' | 'resolveIdentity'
  > {
  getProfileStrict: typeof getProfileStrict;
  putProfile: typeof putProfile;
  pause?: (ms: number) => Promise<void>;
}

/**
 * Reads and changes the user's public profile. Nickname and picture are kept by the store, the
 * username by the name server.
 */
export function createProfileService({ pause = realPause, ...server }: ProfileServicePorts) {
  const pushProfile = (did: Did, profile: Presented, version: number): Promise<Written> =>
    server.putProfile(
      {
        did,
        nickname: profile.nickname?.trim() || undefined,
        avatarRef: profile.avatarRef,
      },
      version,
    );

  const readBack = (did: Did): Promise<StoreProfile | undefined> =>
    server
      .getProfileStrict(did, READ_BACK_MS)
      .catch(logRefusal('[profile] 头像资料写入结果核实失败:'));

  return {
    pushProfile,

    /** Sends only the nickname. The store keeps the picture that it has. */
    pushNickname: (did: Did, nickname: string): Promise<Written> =>
      server.putProfile({ did, nickname: nickname.trim() }),

    /**
     * Sends the profile with its picture. After a temporary error, checks whether the store has
     * received the picture anyway, and if not, sends it once more. An empty `avatarRef` removes the
     * picture.
     */
    async pushAvatarProfileWithRetry(
      did: Did,
      profile: Presented,
      version: number,
      isCurrent: () => boolean,
    ): Promise<Written> {
      const checkCurrent = () => {
        if (!isCurrent()) throw new Error('头像保存时身份已切换');
      };

      for (let isLast = false; ; isLast = true) {
        checkCurrent();
        try {
          return await pushProfile(did, profile, version);
        } catch (error) {
          if (!isLast && !isPassing(error)) throw error;
          const held = await readBack(did);
          checkCurrent();
          const heldVersion = held?.version ?? 0;
          const isSame = held?.exists && (held.avatarRef ?? '') === (profile.avatarRef ?? '');
          if (isSame && heldVersion >= version) return { ok: true, version: heldVersion };
          if (heldVersion > version) throw new Error('其他设备已有更新的头像资料');
          if (isLast) throw error;
          await pause(RETRY_AFTER_MS);
        }
      }
    },

    /**
     * Loads the profile from the store and the name server. Fields that neither returns are
     * missing. An empty username means that the identity has none.
     */
    async fetchMyProfileFromServer(did: Did): Promise<FetchedProfile> {
      const [profile, card] = await Promise.all([
        server.getProfileStrict(did, READ_MS).catch(() => null),
        server.resolveIdentity(did).catch(() => null),
      ]);
      return {
        ...(!profile && { isUnanswered: true }),
        nickname: profile?.nickname ?? card?.nickname,
        username: card?.username ?? profile?.username ?? (card ? '' : undefined),
        avatarRef: profile?.avatarRef ?? card?.avatarRef,
        version: profile?.version,
      };
    },

    /**
     * Changes or deletes the username at the name server, which has different requests for somebody
     * who has no username yet and for somebody who has one. `held` is the current name on this
     * device, and only counts if the name server returns none.
     */
    async setUsernameOnNs(
      did: Did,
      held: string | undefined,
      username: string | undefined,
    ): Promise<names.NameOutcome> {
      const wanted = username?.trim().replace(/^@/, '') ?? '';
      const card = await server.resolveIdentity(did).catch(() => null);
      const current = card?.username ?? held ?? '';
      if (wanted === current) return { ok: true };
      if (!wanted) return server.releaseUsername(did);
      return current ? server.renameUsername(did, wanted) : server.claimUsername(did, wanted);
    },
  };
}

export const {
  pushProfile,
  pushAvatarProfileWithRetry,
  pushNickname,
  fetchMyProfileFromServer,
  setUsernameOnNs,
} = createProfileService({ ...names, getProfileStrict, putProfile });
