import { useSyncExternalStore } from 'react';
import type { Did } from '@/lib/did';
import { oncePer } from '@/lib/once-per';
import * as table from '@/services/contacts/contact-dao';
import * as server from '@/services/contacts/contact-service';
import { createContactsStore } from '@/services/contacts/contacts-store';
import { wasBlockedAt } from '@/services/contacts/past-blocks';
import { forgetFromBlocked } from '@/services/relay/inbound/journal/pending-inbound-dao';
import { accountDbDidHex, getAccountDb, openAccountDb } from './db/account-db';
import { kvGet, kvRemove, kvSet } from './persist';

export { contactLines } from '@/lib/contacts/contact-lines';

export const {
  subscribe,
  sorted,
  contactsReady,
  contactsLoadedFor,
  getContactWriteRevision,
  loadContactsForDid,
  clearContactsInMemory,
  clearContactsForDid,
  getContacts,
  getContact,
  findLoadedContact,
  findContactByDid,
  isContact,
  isBlocked,
  displayContactName,
  contactIndex,
  searchGlobal,
  resolvePeerCard,
  resetIdRefreshMarks,
  addContact,
  setContactRemark,
  removeContact,
  blockPeer,
  unblockPeer,
  updateContactIdentity,
  hydrateContactIdentities,
  importContacts,
  reconcileRemoteSocial,
  reconcileRemoteBlocks,
  reconcileRemovedContacts,
  refreshBlocksFromStore,
  waitForFreshBlocks,
  isBlockListReadyForAccount,
  sendUnsentChanges,
  discardUnsentChanges,
  withUnsentChanges,
} = createContactsStore(
  {
    ...table,
    openAccountDb,
    getAccountDb,
    accountDbDidHex,
    kvGet,
    kvSet,
    kvRemove,
  },
  {
    ...server,
    wasBlockedAt,
    async forgetFromBlocked(did) {
      const db = getAccountDb();
      if (db) await forgetFromBlocked(db, did);
    },
  },
);

const sortedOnce = oncePer(sorted);

/** All contacts and blocked people, in the order in which they were added. */
export const useContacts = () => sortedOnce(useSyncExternalStore(subscribe, getContacts));

export const useContact = (did: Did) => useSyncExternalStore(subscribe, () => getContact(did));

export const useContactsLoadedFor = (did: Did) =>
  useSyncExternalStore(subscribe, () => contactsLoadedFor(did));

/** All contacts and blocked people. The keys are the hex parts of their DIDs. */
export const useContactMap = () => contactIndex(useContacts());
