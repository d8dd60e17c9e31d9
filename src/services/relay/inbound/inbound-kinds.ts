import { equals } from 'uint8arrays/equals';
import { MSG_TYPE } from '@/services/wire/message-types';
import { isQuiet } from './protocol-policy';

const ORDER_FREE: readonly number[] = [
  MSG_TYPE.ACCOUNT_SYNC,
  MSG_TYPE.GROUP_KEY_DIST,
  MSG_TYPE.GROUP_KEY_REQ,
];

const DID_BYTES = 16;

/** Notices between devices that mean the same whenever they arrive. */
export const isOrderFreeControl = (messageType: number): boolean =>
  ORDER_FREE.includes(messageType);

/** Whether this is the copy of what another of the own devices wrote to somebody. */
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
  !isQuiet(messageType);
