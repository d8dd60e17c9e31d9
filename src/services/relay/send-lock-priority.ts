import { isOrderFreeControl } from './inbound/inbound-kinds';

/**
 * How urgent it is to send a message. Calls and texts go first, while receipts and notices between
 * devices can wait.
 */
export function sendLockPriority(
  messageType: number | undefined,
  { urgent, isReceipt }: { urgent?: boolean; isReceipt?: boolean },
): 'high' | undefined {
  if (urgent) return 'high';
  const canWait = isReceipt || (messageType !== undefined && isOrderFreeControl(messageType));
  return canWait ? undefined : 'high';
}
