import { isOrderFreeControl } from './inbound/inbound-kinds';

/** Calls and what people write go first; receipts and notices to devices can wait. */
export function sendLockPriority(
  messageType: number | undefined,
  { urgent, isReceipt }: { urgent?: boolean; isReceipt?: boolean },
): 'high' | undefined {
  if (urgent) return 'high';
  const canWait = isReceipt || (messageType !== undefined && isOrderFreeControl(messageType));
  return canWait ? undefined : 'high';
}
