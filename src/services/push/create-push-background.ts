import { pushLog } from '@/diagnostics/push-diag-log';
import { messageOf } from '@/lib/errors';
import { createFreshRuns } from '@/lib/fresh-runs';
import type { appState } from '@/platform/app-state';
import type { attention } from '@/platform/attention';
import type { messageRuntime } from '@/services/relay/message-runtime';
import { flushReceiptTrace } from '@/services/relay/receipt-trace';
import type * as ChatStore from '@/state/chats';
import type { fcmChannel, PushData } from './fcm-channel';
import type * as HeadlessStart from './headless-start';
import type { pushBridge } from './push-bridge';
import type { handlePushMessage } from './receive/push-receiver';

/** How long the app waits for receipts to be sent before the system may suspend it. */
const RECEIPTS_MS = 8000;

type PushBridge = typeof pushBridge;

interface PushBackgroundPorts {
  channel: Pick<typeof fcmChannel, 'setBackgroundHandler'>;
  bridge: Pick<
    typeof pushBridge,
    | 'bindCallBannerFallback'
    | 'bindPushReceive'
    | 'bindRealtimePolicy'
    | 'dismissOwnBannersOnForeground'
    | 'handleCallNotificationAction'
    | 'notifyCallRecord'
    | 'notifyGroupWhenBackground'
    | 'notifyIncomingWhenBackground'
    | 'pushReceiveDeps'
    | 'syncBadge'
    | 'whenCarriedOut'
  >;
  chats: Pick<
    typeof ChatStore,
    | 'setIncomingNotifier'
    | 'setIncomingGroupNotifier'
    | 'setCallRecordNotifier'
    | 'getChatsLoaded'
    | 'subscribeConversations'
    | 'totalUnread'
  >;
  messaging: Pick<typeof messageRuntime, 'settleReceipts'>;
  appState: Pick<typeof appState, 'subscribe'>;
  attention: Pick<typeof attention, 'isHere' | 'onReturn'>;
  start: Pick<typeof HeadlessStart, 'readAccountsForPush' | 'startForPush'>;
  handlePushMessage: typeof handlePushMessage;
  /** Listens to presses on notifications and to the phone's own call screen. */
  hearUser(answerCall: PushBridge['handleCallNotificationAction']): void;
}

/**
 * Connects pushes and notifications with the rest of the app:
 *
 *     push ──┬─ app in foreground ─> bindPushReceive ─┬─> handlePushMessage ──> notification
 *            └─ otherwise ─────────> headless-start ──┘                              ▲
 *     relay ──> `chats` saves a message or a call ──> notifiers ─ unless notified ──┘
 */
export function createPushBackground(ports: PushBackgroundPorts) {
  const { bridge, chats, start } = ports;
  let isStarted = false;

  /**
   * Shows a message's notification before the rest of the app has started. Calls wait until
   * messaging runs.
   */
  async function receive(data: PushData): Promise<void> {
    await start.readAccountsForPush();
    const intake = bridge.pushReceiveDeps();
    await ports.handlePushMessage(data, {
      ...intake,
      async syncForPush(...push) {
        await start.startForPush();
        return intake.syncForPush(...push);
      },
      async onCall(...push) {
        await start.startForPush();
        await intake.onCall(...push);
      },
    });
    await ports.messaging.settleReceipts(RECEIPTS_MS);
    await flushReceiptTrace();
  }

  /**
   * Answers a call from its notification. If the system has ended the app in the meantime,
   * accepting opens it again, but declining doesn't. Messaging must then be started here, so that
   * the caller is told.
   */
  const answerCall: PushBridge['handleCallNotificationAction'] = async (answer, id, said) => {
    await bridge.handleCallNotificationAction(answer, id, said);
    if (answer !== 'reject') return;
    await start.readAccountsForPush();
    await start.startForPush();
    await bridge.whenCarriedOut(id);
  };

  /**
   * Updates the notifications and the number on the icon:
   *
   * - when messages become read although their conversation isn't opened: the user marks them as
   *   read in the list of chats, or reads them on another device
   * - after each change of the chats while nobody looks at the app, because a message can arrive
   *   later than its push, for example if the key of its group is missing
   * - once the chats are loaded. If a push has started the app, they are loaded again when the user
   *   opens it. While they load, none of them counts as unread
   */
  function followChats(): void {
    const syncs = createFreshRuns<void>();
    let before = 0;
    let wasLoaded = false;
    chats.subscribeConversations(() => {
      const unread = chats.totalUnread();
      const isLoaded = chats.getChatsLoaded();
      const isJustLoaded = isLoaded && !wasLoaded;
      const isUnseen = isLoaded && !ports.attention.isHere();
      if (unread < before || isJustLoaded || isUnseen) void syncs('badge', bridge.syncBadge);
      before = unread;
      wasLoaded = isLoaded;
    });
  }

  return {
    /**
     * From now on, shows notifications for pushes and new messages. Call this before any message
     * can arrive. Further calls do nothing.
     */
    startPushes(): void {
      if (isStarted) return;
      isStarted = true;
      void ports.channel.setBackgroundHandler(receive);
      // Until this device's identities are loaded, this drops the pushes that arrive. Their
      // messages also come over the relay.
      bridge.bindPushReceive();
      bridge.bindRealtimePolicy();
      bridge.bindCallBannerFallback();

      chats.setIncomingNotifier((notice) => {
        const lost = noteLost('realtime notify threw (swallowed; notification lost)', notice.ref);
        bridge.notifyIncomingWhenBackground(notice).catch(lost);
      });
      chats.setIncomingGroupNotifier((conversationId) => {
        const lost = noteLost('group notify failed', conversationId);
        bridge.notifyGroupWhenBackground(conversationId).catch(lost);
      });
      chats.setCallRecordNotifier((notice) => {
        const lost = noteLost('call record notify failed', notice.ref);
        bridge.notifyCallRecord(notice).catch(lost);
      });
      ports.attention.onReturn(() => void bridge.dismissOwnBannersOnForeground());
      ports.appState.subscribe((state) => {
        // When the user leaves the app, the icon's number must be updated, because messages have
        // arrived or were read, and the identity may have changed.
        if (state !== 'active') void bridge.syncBadge();
      });
      followChats();
      ports.hearUser(answerCall);
    },
  };
}

const noteLost = (message: string, ref: string) => (error: unknown) =>
  pushLog('notify', 'warn', message, { ctx: { ref, err: messageOf(error) } });
