import { serverTimeNow } from '@/core/server-clock';
import { dbWrite } from '@/state/db/account-db';
import { createContactDao } from './create-contact-dao';

export const { listContacts, getContactByDid, upsertContact, deleteContact } = createContactDao({
  dbWrite,
  serverTimeNow,
});
