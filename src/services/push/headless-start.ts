import * as accounts from '@/state/accounts';
import * as chats from '@/state/chats';
import * as contacts from '@/state/contacts';
import { createHeadlessStart } from './create-headless-start';

export const { readAccountsForPush, startForPush } = createHeadlessStart({
  accounts,
  chats,
  contacts,
});
