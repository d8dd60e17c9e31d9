import type { Did } from '@/lib/did';
import { createSignalingClient } from '@/services/call/signals/signaling-client';
import type { SendConfirmation } from '@/services/chat/chat-records';
import { frameText } from '@/services/chat/codecs/payloads';
import type { createCallSignalIntake } from './call-signal-intake';
import { createMessageWireActions } from './message-wire-actions';
import { createOwnDeviceNotices } from './own-device-notices';
import { createPlaintextSender } from './plaintext-sender';
import { createReceiptDispatcher } from './receipts/receipt-dispatcher';
import type { RelayRuntimePorts } from './relay-runtime-ports';
import type { RunningAccount } from './running-account';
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

    /** A text. `reuseSeq` is the number that an earlier attempt took. */
    async send(peer: Did, text: string, reuseSeq?: number): Promise<SendConfirmation> {
      const sent = await sendPlaintext(peer, frameText(text), { reuseSeq });
      const deviceHex = account.session()?.deviceId ?? '';
      if (!sent) return { seq: -1, deviceHex };
      const { seq, hlc } = sent;
      return { seq, deviceHex, order: { ...hlc, dev: deviceHex, seq } };
    },
  };
}
