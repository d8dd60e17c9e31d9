import { loadRemarkPdk } from '@/services/account/remark-key';
import { resolveIdentity, searchIdentity as searchNames } from '@/services/name/name-gateway';
import { resolveStoreForDid } from '@/services/store/store-route';
import * as blocks from './block-requests';
import { createContactService } from './create-contact-service';
import * as relations from './relation-requests';

export { didHex } from '@/lib/did';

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
  resolveStoreForDid,
  resolveIdentity,
  searchIdentity: searchNames,
  loadRemarkPdk,
});
