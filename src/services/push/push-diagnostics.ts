import { serverTimeNow } from '@/core/server-time';
import { checkNotificationPermission } from '@/platform/push/notification-permission';
import { currentIdentity, listAccounts } from '@/state/accounts';
import { loadCachedNotifyPrefs } from '@/state/notify-prefs';
import { kvGet, kvKeysWithPrefix } from '@/state/persist';
import { createPushDiagnostics } from './create-push-diagnostics';
import { notifLedger } from './notif-ledger';
import { selectPushChannel } from './push-channels';
import { tokenRegistry } from './registration/token-registry';

export const { collectDiagnostics } = createPushDiagnostics({
  ...{ checkNotificationPermission, selectPushChannel, currentIdentity, kvGet, kvKeysWithPrefix },
  ledger: notifLedger,
  tokens: tokenRegistry,
  listDids: () => listAccounts().map(({ did }) => did),
  notifyPrefsOf: loadCachedNotifyPrefs,
  now: serverTimeNow,
});
