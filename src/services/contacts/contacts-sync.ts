import { loadRemarkPdk } from '@/services/account/remark-key';
import * as contacts from '@/state/contacts';
import { pullBlocks, pullContacts } from './contact-service';
import { createContactsSync } from './create-contacts-sync';

export const { restoreContactsFromStore, refreshAfterContactChange, refreshContactsFromStore } =
  createContactsSync({ ...contacts, pullContacts, pullBlocks, loadRemarkPdk });
