import { type Did, didHex, typedDid } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { createListReader } from '@/lib/list-reader';
import { loadRemarkPdk } from '@/services/account/remark-key';
import { sealContactRemark } from '@/services/crypto/social-crypto';
import {
  type NameCard,
  resolveIdentity,
  searchIdentity as searchNames,
} from '@/services/name/name-gateway';
import { resolveStoreForDid } from '@/services/store/store-route';
import * as blocks from './block-requests';
import type { RelationEdge } from './contact-types';
import { createPeerCards, type PeerCardPorts } from './create-peer-cards';
import * as pastBlocks from './past-blocks';
import * as relations from './relation-requests';

const BLOCKS_PER_PAGE = 100;
const MOST_BLOCK_PAGES = 300;

type Requests = Pick<typeof blocks, 'putBlock' | 'removeBlock' | 'listBlocks'> &
  Pick<typeof relations, 'putRelationEdge' | 'deleteRelationEdge' | 'listRelations'>;

interface ContactServicePorts
  extends Requests,
    PeerCardPorts,
    Pick<typeof pastBlocks, 'loadPastBlocks' | 'notePastBlock' | 'noteBlocks'> {
  searchIdentity(query: string): Promise<NameCard[]>;
  loadRemarkPdk(did: Did): Promise<Uint8Array | null>;
}

/** Tells the user's other devices that the contacts or the blocked people have changed. */
type Notifier = (owner: Did) => Promise<unknown>;

/** Exchanges contacts, blocks and names with the servers. */
export function createContactService(ports: ContactServicePorts) {
  let notifyContacts: Notifier | null = null;
  let notifyBlocks: Notifier | null = null;
  const readBlocks = createListReader(
    () => new CodedError('ERR_ENDLESS_LIST', 'BlockRegistry 返回重复游标或分页超过安全上限'),
    MOST_BLOCK_PAGES,
  );

  function contactsChanged(owner: Did): void {
    notifyContacts?.(owner).catch(
      logFailure('[contact] Failed to notify other devices of a contact change:'),
    );
  }

  async function putContact(owner: Did, peer: Did, remarkEnc: string | undefined) {
    const reply = await ports.putRelationEdge({
      ownerDid: owner,
      peerDid: peer,
      state: 'single',
      remarkEnc,
    });
    contactsChanged(owner);
    return reply;
  }

  /** Rejects if a page is missing, because people missing in the list would be unblocked. */
  const allBlocks = (owner?: Did) =>
    readBlocks(owner ?? '', (cursor) => ports.listBlocks(cursor, BLOCKS_PER_PAGE, owner));

  async function beginBlock(peer: Did, owner?: Did): Promise<void> {
    await ports.putBlock(peer, owner);
    // Tells `past-blocks` when the block began. That comes from the list, because `endBlock` takes it
    // from there, too, and both times must be the same.
    const log = logFailure('[contact] start of a block not read:');
    allBlocks(owner).then(ports.noteBlocks, log);
  }

  async function endBlock(peer: Did, owner?: Did, until?: number): Promise<void> {
    if (owner && until) {
      const isPeer = ({ blockedDid }: { blockedDid: Did }) => didHex(blockedDid) === didHex(peer);
      const block = (await allBlocks(owner)).find(isPeer);
      if (block) await ports.notePastBlock(owner, peer, block.createdAt, until);
    }
    await ports.removeBlock(peer, owner);
  }

  const seal = (key: Uint8Array | null, remark: string, peer: Did): string | undefined =>
    key && remark ? sealContactRemark(key, remark, peer) : undefined;

  return {
    ...createPeerCards(ports),
    searchIdentity: (query: string): Promise<NameCard[]> => ports.searchIdentity(query),

    /** Accepts a DID or a username, as the user has typed it. */
    async resolveToDid(text: string): Promise<{ did: Did } | { error: 'not-found' }> {
      const did = typedDid(text) ?? (await ports.resolveIdentity(text.trim()))?.did;
      return did ? { did } : { error: 'not-found' };
    },

    /**
     * Adds a contact in the store. Without the account data key the remark can't be encrypted, so
     * it is left out.
     */
    async pushAddContact(owner: Did, peer: Did, remark = '') {
      const text = remark.trim();
      const key = text ? await ports.loadRemarkPdk(owner) : null;
      return putContact(owner, peer, seal(key, text, peer));
    },

    /**
     * Changes a contact's remark in the store. If it is empty, the store deletes the one that it
     * has.
     */
    async pushRemark(owner: Did, peer: Did, remark = '') {
      const key = await ports.loadRemarkPdk(owner);
      if (!key) throw new CodedError('ERR_REMARK_KEY_UNAVAILABLE');
      return putContact(owner, peer, seal(key, remark.trim(), peer));
    },

    async pushDelete(peer: Did, owner?: Did) {
      const reply = await ports.deleteRelationEdge(peer, owner);
      if (owner) contactsChanged(owner);
      return reply;
    },

    pullContacts: (owner: Did, _since = 0): Promise<{ edges: RelationEdge[]; cursor: number }> =>
      ports.listRelations(owner),

    /**
     * Blocks somebody in the store, or lifts their block. `until` is then the end of the block, which
     * may be long before this request. The time of the block is noted first, because the user's other
     * devices need it to tell what came meanwhile. If the store doesn't say when the block began, it is
     * lifted without that note.
     */
    async pushBlock(
      peer: Did,
      isBlocked: boolean,
      owner?: Did,
      until?: number,
    ): Promise<{ ok: true }> {
      await (isBlocked ? beginBlock(peer, owner) : endBlock(peer, owner, until));
      if (owner) {
        await notifyBlocks?.(owner).catch(
          logFailure('[contact] 屏蔽名单多端通知失败:', { ownerDid: owner }),
        );
      }
      return { ok: true };
    },

    /** Loads the list of blocked people, and when others were blocked. */
    async pullBlocks(owner?: Did): Promise<Did[]> {
      const [blocks] = await Promise.all([allBlocks(owner), owner && ports.loadPastBlocks(owner)]);
      ports.noteBlocks(blocks);
      return blocks.map(({ blockedDid }) => blockedDid);
    },

    setContactsChangedNotifier(notifier: Notifier | null): void {
      notifyContacts = notifier;
    },
    setBlockChangedNotifier(notifier: Notifier | null): void {
      notifyBlocks = notifier;
    },
  };
}

export const {
  resolveToDid,
  fetchPeerProfile,
  fetchPeerCard,
  fetchPeerCardsMany,
  searchIdentity,
  pushAddContact,
  pushRemark,
  setContactsChangedNotifier,
  setBlockChangedNotifier,
  pushBlock,
  pullBlocks,
  pushDelete,
  pullContacts,
} = createContactService({
  ...blocks,
  ...relations,
  ...pastBlocks,
  resolveStoreForDid,
  resolveIdentity,
  searchIdentity: searchNames,
  loadRemarkPdk,
});
