import { relayService } from '@/services/relay/relay-service';

/** Fetches missed reactions to the newest of these messages. */
export const reconcileVisibleReactions: typeof relayService.reconcileReactions = (
  target,
  messageIds,
  cancel,
) => relayService.reconcileReactions(target, messageIds, cancel);
