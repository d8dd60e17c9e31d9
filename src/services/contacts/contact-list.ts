import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { oncePer } from '@/lib/once-per';
import { createSnapshot } from '@/lib/snapshot';
import { readAccountData } from '@/services/account/read-account-data';
import type { AccountDb } from '@/state/db/create-account-db';
import type { Contact } from './contact-types';
import type { ContactDao } from './create-contact-dao';

export interface ContactTable extends ContactDao {
  openAccountDb(did: Did): Promise<AccountDb>;
  /** Null if that identity's database isn't open. Without a DID, returns whichever is open. */
  getAccountDb(did?: Did): AccountDb | null;
  accountDbDidHex(): DidHex | null;
}

export type ContactList = ReturnType<typeof createContactList>;

/** The contacts of the signed-in identity, in memory and in its database. */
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

  /** Changes memory first, so that screens update at once. The database is written afterwards. */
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
    /**
     * A number that grows whenever the list is loaded or cleared. Work that began before compares
     * it, and then stops.
     */
    generation: () => loads,
    loaded: () => loaded,
    /**
     * Resolves when the contact that was last added or changed is in the database, or couldn't be
     * written. Doesn't wait for removals.
     */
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
     * Runs the change after the contacts are loaded. Earlier, an existing contact would look new
     * and would be overwritten.
     */
    whenLoaded(task: () => void): void {
      const load = loads;
      if (!isLoading) task();
      else void loaded.then(() => load === loads && task());
    },

    change,

    /** Replaces the contact with the same DID, or adds a new one at the top. */
    put(contact: Contact): void {
      const before = find(contact.did);
      const list = contacts.get();
      change(before ? list.map((each) => (each === before ? contact : each)) : [contact, ...list]);
    },

    drop: (contact: Contact): void => change(contacts.get().filter((each) => each !== contact)),
  };
}

/** Contacts by the hexadecimal part of their DIDs. */
export const contactIndex = oncePer(
  (contacts: readonly Contact[]): ReadonlyMap<DidHex, Contact> =>
    new Map(contacts.map((contact) => [didHex(contact.did), contact])),
);
