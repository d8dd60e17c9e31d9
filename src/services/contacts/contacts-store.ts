import { serverTimeNow } from '@/core/server-clock';
import { type Did, type DidHex, didHex, shortDid } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { personName } from '@/lib/person-name';
import { createSharedRuns } from '@/lib/shared-runs';
import { growingPause } from '@/lib/wait';
import { keepPageFor } from '@/platform/keep-page';
import type { NameCard } from '@/services/name/name-gateway';
import { pauseAfterFailure } from '@/services/runtime/watch-return';
import { createContactIdentities, type IdentityPorts } from './contact-identities';
import { type ContactTable, contactIndex, createContactList } from './contact-list';
import type { Contact, RelationEdge, RemoteContact } from './contact-types';
import { type ContactWritePorts, createContactWrites } from './contact-writes';
import { createContactsReconcile } from './contacts-reconcile';
import { createOutbox, type Outbox, type OutboxPorts, type UnsentChange } from './outbox';
import { remarkFrom } from './remark-text';

const RETRY_MS = 3000;
const LONGEST_RETRY_MS = 60_000;

type Repository = ContactTable & Omit<OutboxPorts, 'send'>;

interface ContactServer extends IdentityPorts, ContactWritePorts {
  pullBlocks(owner?: Did): Promise<Did[]>;
  pullContacts(owner: Did): Promise<{ edges: readonly RelationEdge[] }>;
  pushAddContact(owner: Did, peer: Did, remark?: string): Promise<unknown>;
  pushBlock(peer: Did, isBlocked: boolean, owner: Did, until?: number): Promise<unknown>;
  searchIdentity(query: string): Promise<NameCard[]>;
  wasBlockedAt(peer: Did, time: number): boolean;
  /** Deletes the texts of somebody blocked that this device has kept (see `inbound-journal`). */
  forgetFromBlocked(did: Did): Promise<void>;
}

/** The contacts and blocked people of the signed-in identity. */
export function createContactsStore(repository: Repository, server: ContactServer) {
  const list = createContactList(repository);
  const outboxes = new Map<DidHex, Outbox>();
  const repeats = createSharedRuns<void>();
  let writeRevision = 0;

  const onConfirmed = () => {
    writeRevision += 1;
  };

  function outboxOf(owner: Did): Outbox {
    const body = didHex(owner);
    const outbox =
      outboxes.get(body) ??
      createOutbox(owner, {
        ...repository,
        send: (change) =>
          send(owner, change).then(onConfirmed, (error) => {
            void repeats.run(owner, () => repeatUnsent(owner));
            throw error;
          }),
      });
    outboxes.set(body, outbox);
    return outbox;
  }

  async function send(owner: Did, { did, change, until }: UnsentChange): Promise<unknown> {
    if (change === 'block' || change === 'unblock') {
      return server.pushBlock(did, change === 'block', owner, until);
    }
    // The remark must be saved on this device before it is sent. Otherwise, if the app were killed
    // in between, the next start could replace it on the server with the old one.
    await list.saved();
    // Only the contact list of `owner` contains the remark, and they may have signed out since the
    // change.
    if (!list.isLoadedFor(owner)) throw new CodedError('ERR_STALE_SESSION');
    const remark = list.find(did)?.remark;
    if (change === 'add') {
      // The local list may be incomplete. Adding an existing contact without a remark would delete
      // their remark on all devices.
      if (!remark && (await hasContact(owner, did))) return undefined;
      return server.pushAddContact(owner, did, remark);
    }
    return remark && server.pushRemark(owner, did, remark);
  }

  async function hasContact(owner: Did, did: Did): Promise<boolean> {
    const { edges } = await server.pullContacts(owner);
    return edges.some(
      ({ peerDid, state }) => state === 'single' && didHex(peerDid) === didHex(did),
    );
  }

  function tellServer(did: Did, change: UnsentChange['change'], until?: number): void {
    const owner = list.owner();
    if (!owner) return;
    outboxOf(owner)
      .add({ did, change, until })
      .catch(logFailure('[contacts] change not sent to the store:'));
  }

  /**
   * Sends the changes again that the store couldn't take, until it has them or somebody else signs
   * in. The user's other devices learn of them only from the store.
   */
  async function repeatUnsent(owner: Did): Promise<void> {
    const outbox = outboxOf(owner);
    for (let failures = 0; list.isLoadedFor(owner) && outbox.hasUnsent(); failures += 1) {
      await pauseAfterFailure(growingPause(failures, RETRY_MS, LONGEST_RETRY_MS));
      // Goes on even if this phone can't read its own storage for a moment.
      await outbox.flush().catch(logFailure('[contacts] unsent changes not read:'));
    }
  }

  const identities = createContactIdentities(list, server);
  const writes = createContactWrites(list, server, { outboxOf, onConfirmed });
  const reconcile = createContactsReconcile(list, {
    pullBlocks: server.pullBlocks,
    outboxOf,
    writeRevision: () => writeRevision,
    onConfirmed,
    nameNewContacts: identities.nameNewContacts,
  });

  /**
   * Looks for a contact in memory. Null if `peer` isn't a contact. Undefined if the contacts of
   * `owner` aren't loaded.
   */
  const findLoadedContact = (owner: Did, peer: Did): Contact | null | undefined =>
    list.isLoadedFor(owner) ? (list.find(peer) ?? null) : undefined;

  return {
    ...identities,
    ...writes,
    ...reconcile,

    subscribe: list.subscribe,
    sorted,
    contactIndex,
    displayContactName,

    loadContactsForDid(did: Did): void {
      identities.resetIdRefreshMarks();
      list.load(did);
    },
    clearContactsInMemory: list.clear,
    clearContactsForDid(did: Did): void {
      if (did === list.owner()) list.clear();
    },
    /** Resolves when the contacts of the signed-in identity are loaded. */
    contactsReady: list.loaded,
    contactsLoadedFor: list.isLoadedFor,
    /**
     * Grows with every change that the server has confirmed. Lists that were requested from it
     * before are then outdated.
     */
    getContactWriteRevision: () => writeRevision,

    getContacts: list.get,
    getContact: list.find,
    /** Also true for everybody whom the user has blocked. */
    isContact: (did: Did): boolean => list.find(did) !== undefined,
    /** With `sentAt`, also true for what was sent during a block that has ended. */
    isBlocked: (did: Did, sentAt?: number): boolean =>
      list.find(did)?.state === 'blocked' ||
      (sentAt !== undefined && server.wasBlockedAt(did, sentAt)),
    findLoadedContact,

    /**
     * Looks for a contact in memory, or in the database if the contacts of `owner` aren't loaded.
     */
    async findContactByDid(owner: Did, peer: Did): Promise<Contact | null> {
      const loaded = findLoadedContact(owner, peer);
      if (loaded !== undefined) return loaded;
      const db = repository.accountDbDidHex() === didHex(owner) ? repository.getAccountDb() : null;
      return db && repository.getContactByDid(db, peer);
    },

    searchGlobal: (query: string): Promise<NameCard[]> => server.searchIdentity(query),

    /** Adds a contact, or changes the remark of an existing one. */
    addContact(did: Did, text = '', addedAt = serverTimeNow()): void {
      const remark = remarkFrom(text);
      list.whenLoaded(() => {
        const known = list.find(did);
        if (known && (!remark || remark === known.remark)) return;
        list.put(known ? { ...known, remark } : { did, remark, state: 'single', addedAt });
        keepPageFor(list.saved());
        tellServer(did, known ? 'remark' : 'add');
      });
    },

    blockPeer(did: Did): void {
      list.whenLoaded(() => {
        const known = list.find(did);
        if (known?.state === 'blocked') return;
        list.put({
          ...(known ?? { did, addedAt: serverTimeNow() }),
          state: 'blocked',
          prevState: known ? 'single' : 'stranger',
        });
        tellServer(did, 'block');
      });
    },

    unblockPeer(did: Did): void {
      list.whenLoaded(() => {
        const known = list.find(did);
        if (known?.state !== 'blocked') return;
        // What came during the block must not appear after it.
        server
          .forgetFromBlocked(known.did)
          .catch(logFailure('[contacts] texts of a blocked person not deleted:'));
        if (known.prevState === 'single') {
          list.put({ ...known, state: 'single', prevState: undefined });
        } else {
          list.drop(known);
        }
        tellServer(known.did, 'unblock', Date.now());
      });
    },

    /**
     * Sends the server the changes to contacts and blocks that it doesn't have yet. Call this
     * before loading the server's lists, because those would undo the changes here.
     */
    sendUnsentChanges: (owner: Did): Promise<void> => outboxOf(owner).flush(),

    /**
     * Forgets the changes that the server doesn't have yet, because the identity is removed from
     * this device. After a mere sign-out, they are still needed.
     */
    discardUnsentChanges: (owner: Did): Promise<void> => outboxOf(owner).discard(),

    /** Returns copies of the server's lists with the user's unsent changes applied. */
    withUnsentChanges: (
      owner: Did,
      contacts: readonly RemoteContact[],
      blocked: readonly Did[],
    ) => ({
      contacts: outboxOf(owner).withUnsentContacts(contacts),
      blocked: outboxOf(owner).withUnsentBlocks(blocked),
    }),
  };
}

/** Sorts contacts in the order in which they were added. */
const sorted = (contacts: readonly Contact[]): Contact[] =>
  [...contacts].sort((a, b) => a.addedAt - b.addedAt);

const displayContactName = (contact: Contact): string => personName(contact, shortDid(contact.did));
