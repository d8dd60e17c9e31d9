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
 * The commands that start and stop messaging. Always import them from this file, because it
 * connects them with the relay service.
 */
export const messageRuntime = appCore.messages;
