import { relayService } from '@/services/relay/relay-service';

/** Fetches the reactions that came to these messages while nobody listened. */
export const reconcileVisibleReactions: typeof relayService.reconcileReactions = (
  target,
  messageIds,
  cancel,
) => relayService.reconcileReactions(target, messageIds, cancel);
