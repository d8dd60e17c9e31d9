import type { Did } from '@/lib/did';
import { AccountSyncScope } from '@/services/wire/gen/common-v1-message';

type Notifier = (
  owner: Did,
  scope: AccountSyncScope,
  beforePublish?: () => Promise<void>,
) => Promise<unknown>;

let notify: Notifier | null = null;

/** Set while there is a relay to send notices over. */
export function setPrefCommittedNotifier(notifier: Notifier | null): void {
  notify = notifier;
}

/** Tells the identity's other devices that a preference for a conversation has reached the store. */
export async function notifyPrefCommitted(owner: Did): Promise<void> {
  await notify?.(owner, AccountSyncScope.ACCOUNT_SYNC_SCOPE_CONV_PREFS);
}

/** The same of who may reach the identity, and of what it wants to be notified. */
export async function notifyAccountPrefs(owner: Did): Promise<void> {
  await notify?.(owner, AccountSyncScope.ACCOUNT_SYNC_SCOPE_PRIVACY_PREFS);
}

/**
 * Has a device notice at once that `remove` took it out of the identity: the store refuses what the notice
 * asks it to fetch. Nobody can seal for it afterwards, so the notice is made before and leaves after that.
 */
export async function notifyRemoval(owner: Did, remove: () => Promise<void>): Promise<void> {
  await notify?.(owner, AccountSyncScope.ACCOUNT_SYNC_SCOPE_BLOCKS, remove);
}
