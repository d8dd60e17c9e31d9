import { bytesToHex } from '@noble/hashes/utils.js';
import { coreLog } from '@/core/runtime';
import { oncePer } from '@/lib/once-per';
import { primitives } from '@/platform/primitives';
import { decodeMessage } from '@/services/wire/relay-codec';

const HASH_BYTES = 16;

/**
 * Fields for the log that identify a payload without its content. A payload that isn't a relay
 * message has no type and id.
 */
export function receiveTraceFields(payload: Uint8Array) {
  const hash = bytesToHex(primitives.sha256(payload).subarray(0, HASH_BYTES));
  return { hash, bytes: payload.length, ...messageFields(payload) };
}

function messageFields(payload: Uint8Array): { type?: number; id?: string } {
  try {
    const { messageType, messageId } = decodeMessage(payload);
    return {
      ...(messageType !== undefined && { type: messageType }),
      ...(messageId && { id: `${bytesToHex(messageId.senderDeviceId)}:${messageId.senderSeq}` }),
    };
  } catch {
    return {};
  }
}

const fieldsOf = oncePer(receiveTraceFields);

export function traceReceive(stage: string, payload?: Uint8Array, topic?: string): void {
  coreLog().trace('rx.ingress', { stage, ...(payload && fieldsOf(payload)), topic });
}
