import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { hasCode } from '@/lib/errors';
import { inParallel } from '@/lib/in-parallel';
import type { NameCard } from '@/services/name/name-gateway';
import { storesOf } from '@/services/store/stores-of';
import type { PeerCard, StoreProfile } from './contact-types';
import { BATCH_PROFILE_LIMIT } from './profile-requests';

/** How long a username is cached. Usernames rarely change, and each one needs its own request. */
const NAME_MS = 24 * 60 * 60 * 1000;
const AT_ONCE = 6;

export interface PeerCardPorts {
  resolveIdentity(didOrUsername: string): Promise<NameCard | null>;
  getProfile(did: Did): Promise<StoreProfile>;
  batchGetProfiles(baseUrl: string, dids: readonly Did[]): Promise<Map<DidHex, StoreProfile>>;
  resolveStoreForDid(did: Did): Promise<string>;
}

export type PeerCards = ReturnType<typeof createPeerCards>;

/** Combines the public profile of a person with their username from the name service. */
export function createPeerCards(ports: PeerCardPorts) {
  const names = new Map<Did, { name: NameCard; at: number }>();

  /**
   * Asks one store for many profiles at once and adds them to `profiles`. Returns the people whose
   * profiles must be requested one by one, because their store is unknown or doesn't support such
   * requests.
   */
  async function readFrom(
    store: string,
    dids: readonly Did[],
    profiles: Map<DidHex, StoreProfile>,
  ): Promise<readonly Did[]> {
    if (!store) return dids;
    const unanswered: Did[] = [];
    for (let start = 0; start < dids.length; start += BATCH_PROFILE_LIMIT) {
      const slice = dids.slice(start, start + BATCH_PROFILE_LIMIT);
      try {
        const answered = await ports.batchGetProfiles(store, slice);
        for (const [body, profile] of answered) profiles.set(body, profile);
      } catch (error) {
        // Only this error means that the profiles must be requested one by one. After any other,
        // they are left out for now.
        if (hasCode(error, 'ERR_BATCH_PROFILE_UNAVAILABLE')) unanswered.push(...slice);
      }
    }
    return unanswered;
  }

  async function readProfiles(dids: readonly Did[]) {
    const profiles = new Map<DidHex, StoreProfile>();
    const stores = await storesOf(dids, ports.resolveStoreForDid);
    const unanswered = await Promise.all(
      [...new Set(stores)].map((store) => {
        const served = dids.filter((_, place) => stores[place] === store);
        return readFrom(store, served, profiles);
      }),
    );
    await inParallel(AT_ONCE, unanswered.flat(), async (did) => {
      profiles.set(bodyOf(did), await ports.getProfile(did));
    });
    return profiles;
  }

  async function nameOf(did: Did, maxAgeMs = 0): Promise<NameCard | null> {
    const known = names.get(did);
    if (known && serverTimeNow() - known.at < maxAgeMs) return known.name;
    // Null if the name service can't be reached or doesn't know the DID. People without a username
    // have a card, too.
    const name = await ports.resolveIdentity(did).catch(() => null);
    if (name) names.set(did, { name, at: serverTimeNow() });
    return name;
  }

  return {
    fetchPeerProfile: (did: Did): Promise<StoreProfile> => ports.getProfile(did),

    async fetchPeerCard(did: Did): Promise<PeerCard> {
      const profile = ports.getProfile(did).catch(() => undefined);
      const name = nameOf(did);
      return cardOf(await profile, await name);
    },

    /**
     * Returns people's names and pictures by lower-case hexadecimal DID, without people about whom
     * nothing is known. Looking up usernames takes long, so `onProfiles` is called before that,
     * with everyone whose profile contains a name.
     */
    async fetchPeerCardsMany(
      dids: readonly Did[],
      onProfiles: (cards: Map<DidHex, PeerCard>) => void = () => {},
    ): Promise<Map<DidHex, PeerCard>> {
      const wanted = new Map(dids.map((did) => [bodyOf(did), did]));
      const profiles = await readProfiles([...wanted.values()]);
      const early = [...profiles].map(([body, profile]) => [body, cardOf(profile, null)] as const);
      onProfiles(new Map(early.filter(([, { nickname, username }]) => nickname || username)));

      const cards = new Map<DidHex, PeerCard>();
      await inParallel(AT_ONCE, [...wanted], async ([body, did]) => {
        const profile = profiles.get(body);
        // If the profile is missing, the username is requested and not taken from the cache
        // (maximum age 0). Without a connection, there is then no card at all. A card with only a
        // cached username would count as up to date, and the profile wouldn't be requested again
        // for minutes.
        const name = await nameOf(did, profile?.exists ? NAME_MS : 0);
        if (profile?.exists || name) cards.set(body, cardOf(profile, name));
      });
      return cards;
    },
  };
}

/**
 * Takes the picture from the profile, and the username from the name service. The username in the
 * profile only counts while the name service doesn't answer, because people write their profiles
 * themselves.
 */
const cardOf = (profile: StoreProfile | undefined, name: NameCard | null): PeerCard => ({
  nickname: profile?.exists ? (profile.nickname ?? '') : undefined,
  // Empty if the person has no username. This replaces a stored one that they have given up,
  // because somebody else may have it now.
  username: name ? (name.username ?? (profile?.exists ? '' : undefined)) : profile?.username,
  avatarRef: profile?.avatarRef ?? name?.avatarRef,
});
