import { isOrderFreeControl } from './inbound/inbound-kinds';

/** Calls and texts go first. Receipts and notices between devices can wait. */
export function sendLockPriority(
  messageType: number | undefined,
  { urgent, isReceipt }: { urgent?: boolean; isReceipt?: boolean },
): 'high' | undefined {
  if (urgent) return 'high';
  const canWait = isReceipt || (messageType !== undefined && isOrderFreeControl(messageType));
  return canWait ? undefined : 'high';
}
