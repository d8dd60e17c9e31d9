import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { ContactList } from './contact-list';
import type { Contact, PeerCard } from './contact-types';
import type { PeerCards } from './create-peer-cards';

const REFRESH_MS = 300_000;

export type IdentityPorts = Pick<PeerCards, 'fetchPeerCard' | 'fetchPeerCardsMany'>;

/** Updates the nicknames, usernames and pictures of contacts from their profiles. */
export function createContactIdentities(list: ContactList, ports: IdentityPorts) {
  const refreshedAt = new Map<DidHex, number>();

  const isDue = ({ did }: Contact): boolean =>
    serverTimeNow() - (refreshedAt.get(bodyOf(did)) ?? Number.NEGATIVE_INFINITY) >= REFRESH_MS;

  async function refresh(isWanted: (contact: Contact) => boolean): Promise<void> {
    // The user may open a screen before the contacts are loaded.
    await list.loaded();
    const now = serverTimeNow();
    const due = list.get().filter(isWanted);
    if (due.length === 0) return;

    const begun = list.generation();
    function take(cards: ReadonlyMap<DidHex, PeerCard>): void {
      if (list.generation() !== begun) return;
      list.change(list.get().map((each) => withCard(each, cards.get(bodyOf(each.did)) ?? {})));
    }
    const dids = due.map(({ did }) => did);
    // Empty if there is no connection, null after another failure. The contacts then stay due for
    // the next update.
    const cards = await ports.fetchPeerCardsMany(dids, take).catch(() => null);
    if (!cards?.size || list.generation() !== begun || list.get().length === 0) return;
    for (const did of dids) refreshedAt.set(bodyOf(did), now);
    take(cards);
  }

  return {
    resetIdRefreshMarks: (): void => refreshedAt.clear(),

    /** Resolves to a person's names and picture, without those that can't be loaded. */
    resolvePeerCard: (did: Did): Promise<PeerCard> => ports.fetchPeerCard(did).catch(() => ({})),

    updateContactIdentity(did: Did, card: PeerCard): void {
      const contact = list.find(did);
      if (contact) list.put(withCard(contact, card));
    },

    /**
     * Updates the contacts from their profiles. Profiles that were loaded recently aren't loaded
     * again, so screens may call this often.
     */
    hydrateContactIdentities: (): Promise<void> => refresh(isDue),

    /**
     * Loads the names of contacts that another device of this user has added or blocked. Without
     * them, the app would show a DID.
     */
    nameNewContacts(isNew: (contact: Contact) => boolean): void {
      refresh(isNew).catch(logFailure('[contacts] 联系人资料刷新失败:'));
    },
  };
}

/**
 * Takes over names and picture from a person's card. Returns the same object if nothing changes, so
 * that lists needn't draw it again.
 */
function withCard(contact: Contact, card: PeerCard): Contact {
  const nickname = card.nickname ?? contact.nickname;
  const username = card.username ?? contact.username;
  const avatarRef = card.avatarRef ?? contact.avatarRef;
  const isSame =
    nickname === contact.nickname &&
    username === contact.username &&
    avatarRef === contact.avatarRef;
  return isSame ? contact : { ...contact, nickname, username, avatarRef };
}
