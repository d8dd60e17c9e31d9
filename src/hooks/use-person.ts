import { type Did, didHex, shortDid } from '@/lib/did';
import { personName } from '@/lib/person-name';
import { NOBODY } from '@/lib/received-values';
import {
  getPeerCard,
  notePeerCardMiss,
  usePeerAvatarRef,
  usePeerCard,
  usePeerCardsVersion,
} from '@/services/contacts/peer-profiles';
import { useAuth } from '@/state/chats';
import { useContact, useContactMap } from '@/state/contacts';
import { useMyProfile } from '@/state/my-profile';

type MaybeDid = Did | null | undefined;

function useIsOwn(): (did: MaybeDid) => boolean {
  const { did: own } = useAuth();
  return (did) => !!did && !!own && didHex(did) === didHex(own);
}

/**
 * The name under which the app shows a person: the user's remark, or else the nickname, the
 * username or the DID.
 */
export function usePersonName(did: MaybeDid, fallback?: string | null): string {
  const own = useIsOwn()(did);
  const contact = useContact((!own && did) || NOBODY);
  const card = usePeerCard(did ?? NOBODY, !own);
  const profile = useMyProfile();

  if (!did) return '';
  return personName(own ? profile : (contact ?? card), fallback ?? shortDid(did));
}

/**
 * Returns the function that names people, for lists and texts with many of them. Names that aren't
 * known yet are requested, and appear a little later.
 */
export function usePersonNameResolver(): (did: MaybeDid) => string {
  return nameResolver(useIsOwn(), useContactMap(), useMyProfile(), usePeerCardsVersion());
}

/**
 * `_cardsVersion` isn't read. Its change makes the React Compiler create a new function, and so
 * callers ask for the names again.
 */
function nameResolver(
  isOwn: (did: MaybeDid) => boolean,
  contacts: ReturnType<typeof useContactMap>,
  profile: ReturnType<typeof useMyProfile>,
  _cardsVersion: number,
) {
  return (did: MaybeDid): string => {
    if (!did) return '';
    if (isOwn(did)) return personName(profile, shortDid(did));
    const known = contacts.get(didHex(did)) ?? getPeerCard(did);
    if (!known) notePeerCardMiss(did);
    return personName(known, shortDid(did));
  };
}

interface AvatarOptions {
  /** Whether the person's profile may be requested from the network. */
  fetchPeer?: boolean;
}

/** The result contains the props for `Avatar`. */
export function usePersonAvatar(did: MaybeDid, { fetchPeer = true }: AvatarOptions = {}) {
  const own = useIsOwn()(did);
  const profile = useMyProfile();
  const peerRef = usePeerAvatarRef(did ?? NOBODY, !own, fetchPeer);
  return { did: did ?? NOBODY, avatarRef: own ? profile.avatarRef : peerRef };
}
