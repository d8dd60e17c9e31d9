import { pushLog } from '@/diagnostics/push-diag-log';
import { messageOf } from '@/lib/errors';
import { createFreshRuns } from '@/lib/fresh-runs';
import { appState } from '@/platform/app-state';
import { attention } from '@/platform/attention';
import { messageRuntime } from '@/services/relay/message-runtime';
import { flushReceiptTrace } from '@/services/relay/receipt-trace';
import type * as ChatStore from '@/state/chats';
import { fcmChannel, type PushData } from './fcm-channel';
import { readAccountsForPush, startForPush } from './headless-start';
import { pushBridge } from './push-bridge';
import { handlePushMessage } from './receive/push-receiver';

/** How long the app waits for receipts to be sent before the system may suspend it. */
const RECEIPTS_MS = 8000;

type AnswerCall = typeof pushBridge.handleCallNotificationAction;

interface PushBackgroundPorts {
  chats: Pick<
    typeof ChatStore,
    | 'setIncomingNotifier'
    | 'setIncomingGroupNotifier'
    | 'setCallRecordNotifier'
    | 'getChatsLoaded'
    | 'subscribeConversations'
    | 'totalUnread'
  >;
  /** Listens to presses on notifications and to the phone's own call screen. */
  hearUser(answerCall: AnswerCall): void;
}

/**
 * Connects pushes and notifications with the rest of the app:
 *
 *     push ──┬─ app in foreground ─> bindPushReceive ─┬─> handlePushMessage ──> notification
 *            └─ otherwise ─────────> headless-start ──┘                              ▲
 *     relay ──> `chats` saves a message or a call ──> notifiers ─ unless notified ──┘
 */
export function createPushBackground({ chats, hearUser }: PushBackgroundPorts) {
  let isStarted = false;

  /**
   * Shows a message's notification before the rest of the app has started. Calls wait until
   * messaging runs.
   */
  async function receive(data: PushData): Promise<void> {
    await readAccountsForPush();
    const intake = pushBridge.pushReceiveDeps();
    await handlePushMessage(data, {
      ...intake,
      async syncForPush(...push) {
        await startForPush();
        return intake.syncForPush(...push);
      },
      async onCall(...push) {
        await startForPush();
        await intake.onCall(...push);
      },
    });
    await messageRuntime.settleReceipts(RECEIPTS_MS);
    await flushReceiptTrace();
  }

  /**
   * Answers a call from its notification. If the system has ended the app in the meantime,
   * accepting opens it again, but declining doesn't. Messaging must then be started here, so that
   * the caller is told.
   */
  const answerCall: AnswerCall = async (answer, id, said) => {
    await pushBridge.handleCallNotificationAction(answer, id, said);
    if (answer !== 'reject') return;
    await readAccountsForPush();
    await startForPush();
    await pushBridge.whenCarriedOut(id);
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
      const isUnseen = isLoaded && !attention.isHere();
      if (unread < before || isJustLoaded || isUnseen) void syncs('badge', pushBridge.syncBadge);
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
      void fcmChannel.setBackgroundHandler(receive);
      // Until this device's identities are loaded, this drops the pushes that arrive. Their
      // messages also come over the relay.
      pushBridge.bindPushReceive();
      pushBridge.bindRealtimePolicy();
      pushBridge.bindCallBannerFallback();

      chats.setIncomingNotifier((notice) => {
        const lost = noteLost('realtime notify threw (swallowed; notification lost)', notice.ref);
        pushBridge.notifyIncomingWhenBackground(notice).catch(lost);
      });
      chats.setIncomingGroupNotifier((conversationId) => {
        const lost = noteLost('group notify failed', conversationId);
        pushBridge.notifyGroupWhenBackground(conversationId).catch(lost);
      });
      chats.setCallRecordNotifier((notice) => {
        const lost = noteLost('call record notify failed', notice.ref);
        pushBridge.notifyCallRecord(notice).catch(lost);
      });
      attention.onReturn(() => void pushBridge.dismissOwnBannersOnForeground());
      appState.subscribe((state) => {
        // When the user leaves the app, the icon's number must be updated, because messages have
        // arrived or were read, and the identity may have changed.
        if (state !== 'active') void pushBridge.syncBadge();
      });
      followChats();
      hearUser(answerCall);
    },
  };
}

const noteLost = (message: string, ref: string) => (error: unknown) =>
  pushLog('notify', 'warn', message, { ctx: { ref, err: messageOf(error) } });
