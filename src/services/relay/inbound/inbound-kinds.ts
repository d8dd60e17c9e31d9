import { equals } from 'uint8arrays/equals';
import { DID_BYTES } from '@/services/wire/message-author';
import { messageKind } from '@/services/wire/message-kinds';

/** Whether a message is a notice between devices that doesn't depend on the order of messages. */
export const isOrderFreeControl = (messageType: number): boolean =>
  messageKind(messageType).isOrderFree;

/**
 * Whether this is a copy of a message that the user has sent to somebody from another device.
 * Receipts and call signals don't count.
 */
export const isSelfSyncContent = (
  {
    sender,
    receiver,
    messageType,
  }: { sender: Uint8Array; receiver: Uint8Array; messageType: number },
  ownDid: Uint8Array,
): boolean =>
  equals(sender, ownDid) &&
  receiver.length === DID_BYTES &&
  !equals(receiver, ownDid) &&
  messageKind(messageType).isOwnGapUrgent;
