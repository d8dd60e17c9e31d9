import type { Did } from '@/lib/did';
import {
  CALL_MSG_TYPE,
  type CallSignal,
  decodeCallSignal,
  encodeCallSignal,
} from '@/services/relay/call-signal';
import type { InboundCall } from '@/services/relay/dispatch/message-dispatcher';

/** What another device says about a call. */
export interface InboundCallSignal extends CallSignal {
  /** The other party, also of what another own device sent. */
  peerDid: Did;
  fromSelf: boolean;
  /** The group whose meeting it is about, when the signal came to all of it. */
  groupId?: string;
}

interface SignalingPorts {
  send(peer: Did, payload: Uint8Array, messageType: number): Promise<unknown>;
  onSignal(signal: InboundCallSignal, context: InboundCall['context']): Promise<void>;
}

export type SignalingClient = ReturnType<typeof createSignalingClient>;

/** Calls can't be made yet: this reads what others send, and says that a meeting was answered. */
export function createSignalingClient({ send, onSignal }: SignalingPorts) {
  return {
    /** For the next identity. Invites aren't remembered yet. */
    reset(): void {},

    /** What can't be read is done with. Fails when the signal couldn't be handed on. */
    async handleInboundSettled(call: InboundCall): Promise<void> {
      const { messageType, plaintext, peerDid, fromSelf, groupId, context } = call;
      const decoded = plaintext && decodeCallSignal(messageType, plaintext);
      const origin = { peerDid, fromSelf, ...(groupId && { groupId }) };
      if (decoded) await onSignal({ ...decoded, ...origin }, context);
    },

    accept: (peer: Did, meetingId: string, deviceId: Uint8Array, ts: number): Promise<unknown> =>
      send(peer, encodeCallSignal({ meetingId, ts, deviceId }), CALL_MSG_TYPE.ACCEPT),
  };
}
