import { relayService } from '@/services/relay/relay-service';

/** Fetches reactions to these messages that arrived while the app wasn't connected. */
export const reconcileVisibleReactions: typeof relayService.reconcileReactions = (
  target,
  messageIds,
  cancel,
) => relayService.reconcileReactions(target, messageIds, cancel);
