import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import type * as ContactsSync from '@/services/contacts/contacts-sync';
import { decodeAccountSyncScopes } from '@/services/relay/account-sync';
import { AccountSyncScope } from '@/services/wire/gen/common-v1-message';
import type * as ChatStore from '@/state/chats';
import type * as ContactStore from '@/state/contacts';
import { decodeOrLog, type ReceivedMessage } from './received-message';

export interface OwnNoticePorts {
  chatStore: Pick<typeof ChatStore, 'refreshAccountConvPrefs'>;
  contactStore: Pick<typeof ContactStore, 'refreshBlocksFromStore'>;
  /** Fetches the contacts, and with them the list of blocked people. */
  contactsSync: Pick<typeof ContactsSync, 'refreshAfterContactChange'>;
  /** Fetches the user's settings: who may reach them, and which notifications they want. */
  refreshAccountPrefs(did: Did): Promise<unknown>;
  myGroupsSyncHandler(): ((did: Did) => Promise<unknown>) | null;
  /**
   * Called when another device of the user has just signed in. Tells the user's other devices which
   * server runs each meeting that this device has joined, so that the new one doesn't join it on
   * another server.
   */
  repeatMeetingAnswers(): Promise<void>;
}

/** Fetches again what the user has changed on another device. */
export async function applySyncNotice(
  ports: OwnNoticePorts,
  { ownDid }: ReceivedMessage,
  plaintext: Uint8Array,
): Promise<void> {
  const scopes = decodeOrLog(
    () => decodeAccountSyncScopes(plaintext),
    (error) => console.warn('[relay-service] 账号同步通知载荷无效:', { error: messageOf(error) }),
  );
  if (scopes?.length === 0) {
    ports
      .repeatMeetingAnswers()
      .catch(logFailure('[relay-service] new own device not told of the meetings:'));
  }
  const names = (scope: AccountSyncScope) => scopes?.includes(scope);
  const refreshPeople = () => {
    if (names(AccountSyncScope.ACCOUNT_SYNC_SCOPE_CONTACTS)) {
      return ports.contactsSync.refreshAfterContactChange(ownDid);
    }
    const hasBlocks = names(AccountSyncScope.ACCOUNT_SYNC_SCOPE_BLOCKS);
    return hasBlocks ? ports.contactStore.refreshBlocksFromStore(ownDid) : undefined;
  };
  const hasPrefs = names(AccountSyncScope.ACCOUNT_SYNC_SCOPE_CONV_PREFS);
  await Promise.all([
    refreshPeople(),
    hasPrefs && ports.chatStore.refreshAccountConvPrefs(ownDid),
    names(AccountSyncScope.ACCOUNT_SYNC_SCOPE_PRIVACY_PREFS) && ports.refreshAccountPrefs(ownDid),
  ]);

  if (!names(AccountSyncScope.ACCOUNT_SYNC_SCOPE_MY_GROUPS)) return;
  ports
    .myGroupsSyncHandler()?.(ownDid)
    .catch(logFailure('[relay-service] 群索引同步失败(下次冷启动对账):'));
}
