import { serverTimeNow } from '@/core/server-clock';
import { checkNotificationPermission } from '@/platform/push/notification-permission';
import { currentIdentity, listAccounts } from '@/state/accounts';
import { loadCachedNotifyPrefs } from '@/state/notify-prefs';
import { kvGet, kvKeysWithPrefix } from '@/state/persist';
import { createPushDiagnostics } from './create-push-diagnostics';
import { fcmChannel } from './fcm-channel';
import { notifLedger } from './notif-ledger';
import { pushPresenter } from './notify/presenter';
import { selectPushChannel } from './push-channels';
import { bindPushAccount } from './registration/push-lifecycle';
import { tokenRegistry } from './registration/token-registry';

export const pushDiagnostics = createPushDiagnostics({
  ...{ checkNotificationPermission, selectPushChannel, currentIdentity, kvGet, kvKeysWithPrefix },
  ledger: notifLedger,
  presenter: pushPresenter,
  deleteToken: fcmChannel.unregister,
  bindPushAccount,
  tokens: tokenRegistry,
  listDids: () => listAccounts().map(({ did }) => did),
  notifyPrefsOf: loadCachedNotifyPrefs,
  now: serverTimeNow,
});
