import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';
import { attention } from '@/platform/attention';
import { hasPushService } from '@/platform/push/firebase-messaging';
import * as calls from '@/services/call/device-store/call-store';
import { callForeground as foreground } from '@/services/call/ringing/call-foreground';
import { readViewSources } from '@/services/call/signals/local-call-view-sources';
import { readAccountFacts } from '@/services/call/signals/push-delivery-stance';
import { isCallActive } from '@/services/call/view/call-view-rules';
import { deriveLocalCallView } from '@/services/call/view/local-call-view';
import { peerDidBySenderDevice } from '@/services/chat/chat-dao';
import * as invites from '@/services/conference/invites/pending-conference-invites';
import { messageRuntime as messages } from '@/services/relay/message-runtime';
import { relayService } from '@/services/relay/relay-service';
import { getAccountDb } from '@/state/db/account-db';
import { kvGet } from '@/state/persist';
import { createBannerCalls } from './bridge/banner-calls';
import { createCallAnswers } from './bridge/call-answers';
import { createCallBanners } from './bridge/call-banners';
import type { CallNeighbours } from './bridge/call-neighbours';
import { type CallPushPorts, createCallPushes } from './bridge/call-pushes';
import { type ChatSource, createChatSessions } from './bridge/chat-sessions';
import {
  createMessageNotifications,
  type MessageNotificationPorts,
} from './bridge/message-notifications';
import { createNotifyChoices, type NotifyChoicesPorts } from './bridge/notify-choices';
import { createPushIntake, type PushIntakePorts } from './bridge/push-intake';
import { fcmChannel } from './fcm-channel';
import { notifLedger as ledger } from './notif-ledger';
import { pushPresenter as presenter } from './notify/presenter';
import * as callers from './receive/incoming-caller';
import * as meetings from './receive/meeting-stance';
import { handlePushMessage } from './receive/push-receiver';

/** How long sending receipts for received messages may take before a warning is logged. */
const RECEIPTS_MS = 8000;

interface PushBridgePorts
  extends NotifyChoicesPorts,
    Pick<PushIntakePorts, 'accounts' | 'convPrefs'>,
    Pick<CallPushPorts, 'mayCall'> {
  chats: ChatSource & MessageNotificationPorts['chats'];
}

/** Connects pushes, the relay and calls with the phone's notifications. */
export function createPushBridge(ports: PushBridgePorts) {
  const { accounts, chats, contacts, convPrefs, mayCall } = ports;

  const accountFacts = () => readAccountFacts({ get: kvGet });
  async function ownerOfDevice(deviceHex: string) {
    const db = getAccountDb();
    return db ? peerDidBySenderDevice(db, deviceHex) : null;
  }

  const callView = () => deriveLocalCallView(readViewSources(), serverTimeNow());
  const sessions = createChatSessions(chats);
  const choices = createNotifyChoices(ports);
  const messageNotifications = createMessageNotifications({
    ...{ attention, chats, sessions, convPrefs, callers, choices, ledger, presenter },
    hasPushService,
  });
  const { syncBadge, fetchReadMarks } = messageNotifications;

  const neighbours: CallNeighbours = {
    ...{ appState, calls, invites, meetings, callers, foreground, choices, presenter, callView },
    bannerCalls: createBannerCalls(callers),
  };
  const answers = createCallAnswers(neighbours);
  const pushes = createCallPushes(neighbours, {
    ...{ messages, accountFacts, ownerOfDevice, contacts, sessions, mayCall },
  });
  const { bindCallBannerFallback } = createCallBanners(neighbours, answers, pushes);
  const intake = createPushIntake({
    ...{ appState, accounts, accountFacts, messages, ownerOfDevice, sessions, contacts },
    ...{ convPrefs, choices, ledger, presenter, syncBadge, fetchReadMarks },
    onCall: pushes.onCall,
  });

  return {
    syncBadge,
    bindCallBannerFallback,
    handleCallNotificationAction: answers.handleCallNotificationAction,
    whenCarriedOut: answers.whenCarriedOut,
    notifyIncomingWhenBackground: messageNotifications.notifyIncomingWhenBackground,
    notifyGroupWhenBackground: messageNotifications.notifyGroupWhenBackground,
    notifyCallRecord: messageNotifications.notifyCallRecord,
    dismissOwnBannersOnForeground: messageNotifications.dismissOwnBannersOnForeground,
    onEnterConversation: messageNotifications.onEnterConversation,

    /** Returns what `handlePushMessage` needs to handle a push. */
    pushReceiveDeps: () => intake,

    /** Handles pushes that arrive while the app is in the foreground. */
    bindPushReceive(): void {
      fcmChannel.onMessage((data) => {
        handlePushMessage(data, intake)
          .then(() => messages.settleReceipts(RECEIPTS_MS))
          .catch(logFailure('[push] 处理前台推送失败:'));
      });
    },

    /**
     * Sets when messages have to arrive over the relay at once: in the foreground, during calls,
     * and always if there is no push service, because nothing else would announce them.
     */
    bindRealtimePolicy(): void {
      relayService.setRealtimeNeeded(
        () => !hasPushService || appState.current === 'active' || isCallActive(callView()),
      );
    },
  };
}
