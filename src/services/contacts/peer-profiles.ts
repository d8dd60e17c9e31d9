import { useEffect, useSyncExternalStore } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { NOBODY } from '@/lib/received-values';
import * as contacts from '@/state/contacts';
import { getAccountDb, openAccountDb } from '@/state/db/account-db';
import { fetchPeerCardsMany } from './contact-service';
import type { PeerCard } from './contact-types';
import { createPeerProfiles } from './create-peer-profiles';
import { listPeerCards, savePeerCard } from './peer-card-table';

const PASSING_MS = 150;

const profiles = createPeerProfiles({
  ...{ ...contacts, fetchPeerCardsMany, serverTimeNow },
  saveCard(did, card) {
    const db = getAccountDb();
    if (db) savePeerCard(db, did, card).catch(logFailure('[peer-profiles] 写库失败:'));
  },
});

/** Loads the saved names, so that known people have a name at once, even offline. */
export const recallPeerCards = (owner: Did): Promise<void> =>
  profiles.recall(owner, async () => listPeerCards(await openAccountDb(owner)));

export const {
  notePeerCardMiss,
  warmPeerCards,
  personDisplayName,
  nameForOthers,
  lookUpNameForOthers,
  getPeerCard,
} = profiles;

/**
 * Causes a screen to render again when anybody's public names or picture change. Use it with
 * `getPeerCard` in lists.
 */
export const usePeerCardsVersion = (): number =>
  useSyncExternalStore(profiles.subscribe, profiles.getVersion);

/** The nickname and username of one person. Undefined until one of them is known. */
export function usePeerCard(
  did: Did | undefined,
  enabled = true,
): Pick<PeerCard, 'nickname' | 'username'> | undefined {
  const body = bodyOf(did, enabled);
  const nickname = useCardField(body, 'nickname');
  const username = useCardField(body, 'username');
  useFreshCard(body, did);
  return nickname || username ? { nickname, username } : undefined;
}

/**
 * The picture of a person. Without `refresh`, only what this device knows is used, and the servers
 * aren't asked.
 */
export function usePeerAvatarRef(
  did: Did | undefined,
  enabled = true,
  refresh = true,
): string | undefined {
  const body = bodyOf(did, enabled);
  const contact = contacts.useContact(did ?? NOBODY);
  const avatarRef = useCardField(body, 'avatarRef');
  useFreshCard(refresh ? body : '', did);
  return enabled ? (avatarRef ?? contact?.avatarRef) : undefined;
}

const bodyOf = (did: Did | undefined, enabled: boolean): DidHex =>
  did && enabled ? didHex(did) : '';

const useCardField = (body: DidHex, field: keyof PeerCard): string | undefined =>
  useSyncExternalStore(profiles.subscribe, () => profiles.cardSnapshot(body)?.[field]);

/**
 * Requests the public names and picture of a person whom a screen shows. Waits a moment before
 * that, so that scrolling past people causes no requests.
 */
function useFreshCard(body: DidHex, did: Did | undefined): void {
  useEffect(() => {
    if (!body || !did) return;
    const timer = setTimeout(() => profiles.ensureFresh(body, did), PASSING_MS);
    return () => clearTimeout(timer);
  }, [body, did]);
}
