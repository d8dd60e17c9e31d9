import type { MessageCommands } from '@/core/message-commands';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { isCallActive } from '@/services/call/view/call-view-rules';
import { type CallViewSources, deriveLocalCallView } from '@/services/call/view/local-call-view';
import type { relayService } from '@/services/relay/relay-service';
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
import type { fcmChannel } from './fcm-channel';
import { handlePushMessage } from './receive/push-receiver';

/** How long sending receipts for received messages may take before a warning is logged. */
const RECEIPTS_MS = 8000;

type MadeHere =
  'bannerCalls' | 'callView' | 'choices' | 'fetchReadMarks' | 'onCall' | 'sessions' | 'syncBadge';

type PushBridgePorts = Omit<
  CallNeighbours & CallPushPorts & PushIntakePorts & MessageNotificationPorts & NotifyChoicesPorts,
  MadeHere
> & {
  chats: ChatSource;
  channel: Pick<typeof fcmChannel, 'onMessage'>;
  messages: Pick<MessageCommands, 'settleReceipts'>;
  relayService: Pick<typeof relayService, 'setRealtimeNeeded'>;
  readViewSources(): CallViewSources;
};

/** Connects pushes, the relay and calls with the phone's notifications. */
export function createPushBridge(ports: PushBridgePorts) {
  const { appState, attention, accounts, chats, contacts, convPrefs } = ports;
  const { identityContext, prefs } = ports;
  const { calls, invites, meetings, callers, foreground, readViewSources } = ports;
  const { messages, ledger, presenter, accountFacts, ownerOfDevice } = ports;

  const callView = () => deriveLocalCallView(readViewSources(), serverTimeNow());
  const sessions = createChatSessions(chats);
  const choices = createNotifyChoices({ identityContext, prefs, contacts });
  const messageNotifications = createMessageNotifications({
    ...{ attention, chats, sessions, convPrefs, callers, choices, ledger, presenter },
    hasPushService: ports.hasPushService,
  });
  const { syncBadge, fetchReadMarks } = messageNotifications;

  const neighbours: CallNeighbours = {
    ...{ appState, calls, invites, meetings, callers, foreground, choices, presenter, callView },
    bannerCalls: createBannerCalls(callers),
  };
  const answers = createCallAnswers(neighbours);
  const pushes = createCallPushes(neighbours, {
    ...{ messages, accountFacts, ownerOfDevice, contacts, sessions },
    mayCall: ports.mayCall,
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
      ports.channel.onMessage((data) => {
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
      ports.relayService.setRealtimeNeeded(
        () => !ports.hasPushService || appState.current === 'active' || isCallActive(callView()),
      );
    },
  };
}
