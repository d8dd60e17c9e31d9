import { bodyOf, type Did, type DidHex, shortDid } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { personName } from '@/lib/person-name';
import { createSnapshot } from '@/lib/snapshot';
import type { Contact, PeerCard } from './contact-types';
import type { PeerCards } from './create-peer-cards';

const FRESH_MS = 30_000;

interface PeerProfilePorts {
  getContact(did: Did): Contact | undefined;
  updateContactIdentity(did: Did, card: PeerCard): void;
  resolvePeerCard(did: Did): Promise<PeerCard>;
  fetchPeerCardsMany: PeerCards['fetchPeerCardsMany'];
  serverTimeNow(): number;
  /** Saves a person's names and picture for the next start of the app, which may be offline. */
  saveCard(did: Did, card: PeerCard): void;
}

/**
 * Names and pictures of all people, whether contacts or not. A person's card, which contains both,
 * is requested only once in a while.
 */
export function createPeerProfiles(ports: PeerProfilePorts) {
  const version = createSnapshot(0);
  const cards = new Map<DidHex, PeerCard>();
  /** When each person's names and picture were last requested, successfully or not. */
  const askedAt = new Map<DidHex, number>();
  const underWay = new Set<DidHex>();
  const missing = new Set<Did>();
  /**
   * The signed-in identity. Each identity saves other people's names and pictures in its own
   * database.
   */
  let owner: Did | undefined;
  /** Grows when another identity signs in, so that answers for the former one are dropped. */
  let generation = 0;

  const cardOf = (did: Did) => cards.get(bodyOf(did));
  const isUnknown = (did: Did) => !ports.getContact(did) && !cardOf(did);

  function isDue(body: DidHex): boolean {
    const last = askedAt.get(body);
    return !underWay.has(body) && (last === undefined || ports.serverTimeNow() - last >= FRESH_MS);
  }

  function begin(body: DidHex): void {
    underWay.add(body);
    askedAt.set(body, ports.serverTimeNow());
  }

  /**
   * Stores a person's names and picture in memory and in the database. Returns whether any of them
   * has changed.
   */
  function keep(did: Did, fetched: PeerCard = {}): boolean {
    const { nickname, username, avatarRef } = fetched;
    if (nickname === undefined && username === undefined && avatarRef === undefined) return false;

    const before = cardOf(did);
    const card = { nickname: nickname ?? before?.nickname, username, avatarRef };
    cards.set(bodyOf(did), card);
    ports.updateContactIdentity(did, fetched);
    const isNews =
      card.nickname !== before?.nickname ||
      card.username !== before?.username ||
      card.avatarRef !== before?.avatarRef;
    if (isNews) ports.saveCard(did, card);
    return isNews;
  }

  const redraw = () => version.set(version.get() + 1);

  /**
   * Returns what is known about a person. If this is nothing, their card is requested, so that
   * `findPerson` finds it the next time.
   */
  function findPerson(did: Did): Contact | PeerCard | undefined {
    const person = ports.getContact(did) ?? cardOf(did);
    if (!person) notePeerCardMiss(did);
    return person;
  }

  /**
   * The person's name for texts that others will read, such as mentions. It never contains the
   * user's private remark.
   */
  const nameForOthers = (did: Did): string =>
    personName({ ...findPerson(did), remark: undefined }, shortDid(did));

  async function fetchMany(dids: readonly Did[]): Promise<void> {
    const begun = generation;
    function take(found: Map<DidHex, PeerCard>, wanted: readonly Did[]): void {
      if (generation !== begun) return;
      const news = wanted.filter((did) => keep(did, found.get(bodyOf(did))));
      if (news.length > 0) redraw();
    }
    const fetched = await ports.fetchPeerCardsMany(dids, (profiles) => {
      take(profiles, dids.filter(isUnknown));
    });
    take(fetched, dids);
  }

  function warmPeerCards(dids: readonly Did[]): void {
    const due: Did[] = [];
    for (const did of dids) {
      if (!isDue(bodyOf(did))) continue;
      begin(bodyOf(did));
      due.push(did);
    }
    if (due.length === 0) return;
    void fetchMany(due)
      .catch(logFailure('[peer-profiles] 批量预热资料失败(名字暂显 DID,过时效后重试):'))
      .finally(() => {
        for (const did of due) underWay.delete(bodyOf(did));
      });
  }

  /**
   * Requests a person's names and picture, unless this was done recently. If several people are
   * needed at the same moment, they are requested together.
   */
  function notePeerCardMiss(did: Did): void {
    if (!isDue(bodyOf(did))) return;
    if (missing.size === 0) {
      setTimeout(() => {
        const dids = [...missing];
        missing.clear();
        warmPeerCards(dids);
      }, 0);
    }
    missing.add(did);
  }

  function startFor(did: Did): void {
    if (owner && owner !== did) {
      generation += 1;
      for (const each of [cards, askedAt, underWay, missing]) each.clear();
      redraw();
    }
    owner = did;
  }

  return {
    /** Watches the version, a number that grows whenever a person's name or picture changes. */
    subscribe: version.subscribe,
    getVersion: version.get,
    cardSnapshot: (body: DidHex): PeerCard | undefined => cards.get(body),
    /** Returns only what is already known, without a request. */
    getPeerCard: (did: Did): PeerCard | undefined => (did ? cardOf(did) : undefined),
    notePeerCardMiss,
    warmPeerCards,

    /**
     * Loads the names and pictures of people that the identity has saved. Newer ones in memory are
     * kept.
     */
    async recall(
      did: Did,
      load: () => Promise<readonly (readonly [Did, PeerCard])[]>,
    ): Promise<void> {
      startFor(did);
      const saved = await load();
      const unknown = owner === did ? saved.filter(([peer]) => !cardOf(peer)) : [];
      for (const [peer, card] of unknown) cards.set(bodyOf(peer), card);
      if (unknown.length > 0) redraw();
    },

    ensureFresh(body: DidHex, did: Did): void {
      if (!isDue(body)) return;
      begin(body);
      const begun = generation;
      void ports
        .resolvePeerCard(did)
        .then((card) => {
          if (generation === begun && keep(did, card)) redraw();
        })
        .catch(logFailure('[peer-profiles] 单条资料刷新失败，保留旧缓存:', { did }))
        .finally(() => underWay.delete(body));
    },

    /**
     * Returns the name to show for a person. It must never be sent, because it may be the user's
     * private remark.
     */
    personDisplayName: (did: Did): string => personName(findPerson(did), shortDid(did)),

    nameForOthers,

    /**
     * The name under which others may see a person, for texts that can't change after sending.
     * Unknown people are looked up first.
     */
    async lookUpNameForOthers(did: Did): Promise<string> {
      if (isUnknown(did)) {
        await fetchMany([did]).catch(logFailure('[peer-profiles] 资料查询失败:'));
      }
      return nameForOthers(did);
    },
  };
}
