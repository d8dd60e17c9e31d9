import type { Did } from '@/lib/did';
import { createSignalingClient } from '@/services/call/signals/signaling-client';
import type { SendConfirmation, TextAttempt } from '@/services/chat/chat-records';
import { frameText } from '@/services/chat/codecs/payloads';
import type { createCallSignalIntake } from '@/services/relay/dispatch/call-signal-intake';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import { createMessageWireActions } from '@/services/relay/message-wire-actions';
import { createPlaintextSender, type SentMessage } from '@/services/relay/plaintext-sender';
import { createReceiptDispatcher } from '@/services/relay/receipts/receipt-dispatcher';
import type { RelayRuntimePorts } from '@/services/relay/relay-runtime-ports';
import { createOwnDeviceNotices } from './own-device-notices';
import { createSideWires } from './side-wires';

export type RelaySending = ReturnType<typeof createRelaySending>;

/** Everything that this device says to others. All of it goes through `sendPlaintext`. */
export function createRelaySending(
  account: RunningAccount,
  ports: RelayRuntimePorts,
  { takeSignal }: Pick<ReturnType<typeof createCallSignalIntake>, 'takeSignal'>,
) {
  const { send: sendPlaintext } = createPlaintextSender({ ...ports, ...account });
  const sender = { ...account, sendPlaintext };
  const calls = createSignalingClient({
    send: (peer, payload, messageType) => sendPlaintext(peer, payload, { messageType }),
    onSignal: takeSignal,
  });

  return {
    sendPlaintext,
    calls,
    ...createReceiptDispatcher({ ...ports, ...sender, connected: account.isConnected }),
    ...createMessageWireActions(sender),
    ...createOwnDeviceNotices(sender),
    ...createSideWires({ ...ports, ...sender, accept: calls.accept }),

    async send(
      peer: Did,
      text: string,
      { order, reuseSeq, keepOrder }: TextAttempt = {},
    ): Promise<SendConfirmation> {
      const deviceHex = account.session()?.deviceId ?? '';
      const orderOf = ({ seq, hlc }: SentMessage) => ({ ...hlc, dev: deviceHex, seq });
      // The number of another device may be taken here.
      const former = order?.dev === deviceHex ? order : undefined;
      const sent = await sendPlaintext(peer, frameText(text), {
        reuseSeq: order ? former?.seq : reuseSeq,
        reuseHlc: former && { l: former.l, c: former.c },
        beforePublish: async (message) => keepOrder?.(orderOf(message)),
      });
      return sent ? { seq: sent.seq, deviceHex, order: orderOf(sent) } : { seq: -1, deviceHex };
    },
  };
}
