import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { oncePer } from '@/lib/once-per';
import { createSnapshot } from '@/lib/snapshot';
import { readAccountData } from '@/services/account/read-account-data';
import type { AccountDb } from '@/state/db/create-account-db';
import type { Contact } from './contact-types';

export interface ContactTable {
  openAccountDb(did: Did): Promise<AccountDb>;
  /** Null unless the database of that identity is open; without a DID, any will do. */
  getAccountDb(did?: Did): AccountDb | null;
  accountDbDidHex(): DidHex | null;
  /** The newest first. */
  listContacts(db: AccountDb): Promise<Contact[]>;
  getContactByDid(db: AccountDb, did: Did): Promise<Contact | null>;
  upsertContact(db: AccountDb, contact: Contact): Promise<void>;
  deleteContact(db: AccountDb, did: Did): Promise<void>;
}

export type ContactList = ReturnType<typeof createContactList>;

/** The contacts of one identity at a time, in memory and in its database. */
export function createContactList(table: ContactTable) {
  const contacts = createSnapshot<readonly Contact[]>([]);
  let owner: Did | null = null;
  let isLoading = false;
  let loads = 0;
  let loaded: Promise<void> = Promise.resolve();
  let saved: Promise<unknown> = Promise.resolve();

  async function read(did: Did, load: number): Promise<void> {
    const rows = await readAccountData(
      () => table.openAccountDb(did).then(table.listContacts),
      () => load === loads,
    );
    if (!rows || load !== loads) return;
    isLoading = false;
    contacts.set(rows);
  }

  function begin(did: Did | null): number {
    loads += 1;
    owner = did;
    isLoading = did !== null;
    return loads;
  }

  const find = (did: Did): Contact | undefined => contactIndex(contacts.get()).get(didHex(did));

  /** Memory leads: screens see a change at once, the database follows. */
  function change(next: readonly Contact[]): void {
    const before = contacts.get();
    if (next.length === before.length && next.every((each, place) => each === before[place])) {
      return;
    }
    contacts.set(next);

    const db = table.getAccountDb(owner ?? undefined);
    if (!db) return;
    const known = new Set(before);
    for (const contact of next) {
      if (known.has(contact)) continue;
      saved = table.upsertContact(db, contact).catch(logFailure('[contacts] 写库失败:'));
    }
    const kept = contactIndex(next);
    for (const { did } of before) {
      if (kept.has(didHex(did))) continue;
      table.deleteContact(db, did).catch(logFailure('[contacts] 删库失败:'));
    }
  }

  return {
    subscribe: contacts.subscribe,
    get: contacts.get,
    owner: () => owner,
    /** Rises whenever another list begins. */
    generation: () => loads,
    loaded: () => loaded,
    /** Resolves when the contact that changed last is in the database, or can't be. */
    saved: () => saved,
    isLoadedFor: (did: Did): boolean => owner === did && !isLoading,
    find,

    load(did: Did): void {
      loaded = read(did, begin(did));
      contacts.set([]);
    },

    clear(): void {
      begin(null);
      contacts.set([]);
    },

    /**
     * Runs a change once the list is there. Before that every contact looks like a stranger, and a
     * change would take its place.
     */
    whenLoaded(task: () => void): void {
      const load = loads;
      if (!isLoading) task();
      else void loaded.then(() => load === loads && task());
    },

    change,

    /** Takes the place of the same contact, or comes first. */
    put(contact: Contact): void {
      const before = find(contact.did);
      const list = contacts.get();
      change(before ? list.map((each) => (each === before ? contact : each)) : [contact, ...list]);
    },

    drop: (contact: Contact): void => change(contacts.get().filter((each) => each !== contact)),
  };
}

/** By the body of the DID. */
export const contactIndex = oncePer(
  (contacts: readonly Contact[]): ReadonlyMap<DidHex, Contact> =>
    new Map(contacts.map((contact) => [didHex(contact.did), contact])),
);
