import { appCore } from '@/core/app-core';
import { messageStateOf } from '@/core/create-app-core';
import { relayService } from './relay-service';

const { onAccountChanged, stop, reconnect, syncOffline, pullPeerNow, pullGroupNow } = relayService;
const { pullForPush, refreshRealtime, refreshRealtimeIfLost } = relayService;
const { ingestPushedCall, settleReceipts } = relayService;

messageStateOf(appCore).bindCommands({
  ...{ reconnect, syncOffline, pullPeerNow, pullGroupNow, pullForPush },
  ...{ refreshRealtime, refreshRealtimeIfLost, ingestPushedCall, settleReceipts },
  onMessageAccountChanged: onAccountChanged,
  stopMessaging: stop,
});

/**
 * The commands to the message services. To use those of the relay service, import them from this
 * file, which registers them.
 */
export const messageRuntime = appCore.messages;
