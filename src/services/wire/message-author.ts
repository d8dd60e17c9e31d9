import { CodedError } from '@/lib/errors';

/** The length of a DID in messages. */
export const DID_BYTES = 16;
const DEVICE_ID_BYTES = 16;

/**
 * Reads who has sent a 1:1 message. Fails if `sender` is no DID, or if the device's id is too long:
 * both become part of the names of messages and sessions.
 */
export function receivedAuthor(sender: Uint8Array, deviceId: Uint8Array = new Uint8Array()) {
  if (sender.length !== DID_BYTES) throw new CodedError('ERR_WIRE_FORMAT', 'no sender');
  if (deviceId.length > DEVICE_ID_BYTES) {
    throw new CodedError('ERR_WIRE_FORMAT', 'a long device id');
  }
  return { sender, deviceId };
}
