import { pushLog } from '@/diagnostics/push-diag-log';
import { logFailure, messageOf } from '@/lib/errors';
import { appState } from '@/platform/app-state';
import { wireSystemCallUi } from '@/services/call/system/system-call-wiring';
import { messageRuntime } from '@/services/relay/message-runtime';
import { setCallRecordNotifier, setIncomingNotifier } from '@/state/chats';
import { findLoadedContact } from '@/state/contacts';
import { identityContext } from '@/state/identity-context';
import { loadCachedNotifyPrefs, subscribeNotifyPrefs } from '@/state/notify-prefs';
import { bindCallActionEvents } from './call-style';
import { fcmChannel, type PushData } from './fcm-channel';
import { startForPush } from './headless-start';
import { CALL_ACTION_ACCEPT, CALL_ACTION_REJECT } from './local-notify';
import { registerNativeNotificationEvents } from './native-notification-events';
import { shouldNotify } from './notify-rules';
import { pushBridge } from './push-bridge';
import { incomingCallerIdentity } from './receive/incoming-caller';
import { handlePushMessage } from './receive/push-receiver';
import { pushTitleName } from './receive/push-title-name';
import { tokenRegistry } from './registration/token-registry';

/** For what the senders are to learn before the system puts the app to sleep. */
const RECEIPTS_MS = 8000;

const { handleCallNotificationAction, isCallNotification } = pushBridge;
let isStarted = false;

/**
 * Joins pushes and notifications with the rest of the app, for as long as the process lives:
 *
 *     push ──┬─ app in front ──> bindPushReceive ──────┬──> handlePushMessage ──> notification
 *            └─ otherwise ─────> startForPush ─────────┘                              ▲
 *     relay ──> chats store a message or call ──> notifiers ──> unless notified ──────┘
 */
export function startPushes(): void {
  if (isStarted) return;
  isStarted = true;
  void fcmChannel.setBackgroundHandler(receiveInBackground);
  pushBridge.bindRealtimePolicy();
  pushBridge.bindCallBannerFallback();

  setIncomingNotifier((notice) => {
    const failed = noteLost('realtime notify threw (swallowed; notification lost)', notice.ref);
    pushBridge.notifyIncomingWhenBackground(notice).catch(failed);
  });
  setCallRecordNotifier((notice) => {
    pushBridge
      .notifyCallRecord(notice)
      .catch(noteLost('call record notify failed', notice.ref));
  });
  appState.subscribe((state) => {
    if (state === 'active') void pushBridge.dismissOwnBannersOnForeground();
  });

  wireSystemCallUi({
    currentIdentity: identityContext.currentIdentity,
    wantsCalls: async (did) => shouldNotify(await loadCachedNotifyPrefs(did), 'call'),
    registeredWithVoip: tokenRegistry.registeredWithVoip,
    subscribe: subscribeCallChoices,
    callerName,
    bannerAction: (action, id) =>
      handleCallNotificationAction(
        action === 'accept' ? CALL_ACTION_ACCEPT : CALL_ACTION_REJECT,
        id,
      ),
  });
  bindCallActionEvents(handleCallNotificationAction).catch(
    logFailure('[push] 来电横幅按键监听失败:'),
  );
  registerNativeNotificationEvents({ isCallNotification, handleCallNotificationAction }).catch(
    logFailure('[push] 通知点击监听失败:'),
  );
}

async function receiveInBackground(data: PushData): Promise<void> {
  await startForPush();
  await handlePushMessage(data, pushBridge.pushReceiveDeps());
  await messageRuntime.settleReceipts(RECEIPTS_MS);
}

const noteLost = (message: string, ref: string) => (error: unknown) =>
  pushLog('notify', 'warn', message, { ctx: { ref, err: messageOf(error) } });

/** Whether the phone's own screen may show calls hangs on both. */
function subscribeCallChoices(listener: () => void): () => void {
  const ends = [subscribeNotifyPrefs(listener), tokenRegistry.subscribeRegistration(listener)];
  return () => {
    for (const end of ends) end();
  };
}

function callerName(meetingId: string): string {
  const caller = incomingCallerIdentity(meetingId);
  const me = identityContext.currentIdentity();
  return pushTitleName(caller, caller && me && findLoadedContact(me, caller.did)) ?? '';
}
