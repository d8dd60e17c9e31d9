import type { Did } from '@/lib/did';
import { AccountSyncScope } from '@/services/wire/gen/common-v1-message';

type Notifier = (
  owner: Did,
  scope: AccountSyncScope,
  beforePublish?: () => Promise<void>,
) => Promise<unknown>;

let notify: Notifier | null = null;

/**
 * Sets the function that tells the user's other devices to load changed data. Pass null when
 * messaging stops.
 */
export function setPrefCommittedNotifier(notifier: Notifier | null): void {
  notify = notifier;
}

/** Tells the user's other devices to load changed conversation settings. */
export async function notifyPrefCommitted(owner: Did): Promise<void> {
  await notify?.(owner, AccountSyncScope.ACCOUNT_SYNC_SCOPE_CONV_PREFS);
}

/** Tells the user's other devices to load changed privacy and notification settings. */
export async function notifyAccountPrefs(owner: Did): Promise<void> {
  await notify?.(owner, AccountSyncScope.ACCOUNT_SYNC_SCOPE_PRIVACY_PREFS);
}

/**
 * Removes a device with `remove`, and makes it notice this at once: it is told to load data, which
 * the store then refuses. The message is encrypted before the removal, because afterwards nobody
 * can encrypt for that device, and is sent after the removal. If there is no connection or nobody
 * to tell, `remove` isn't called.
 */
export async function notifyRemoval(owner: Did, remove: () => Promise<void>): Promise<void> {
  await notify?.(owner, AccountSyncScope.ACCOUNT_SYNC_SCOPE_BLOCKS, remove);
}
