import { appCore } from '@/core/app-core';
import { bodyOf, type Did } from '@/lib/did';
import * as callTiming from '@/services/call/call-timing';
import * as meetingAnswers from '@/services/call/signals/meeting-answers';
import { createSignalingClient } from '@/services/call/signals/signaling-client';
import type { SendConfirmation, TextAttempt } from '@/services/chat/chat-records';
import { frameText } from '@/services/chat/codecs/payloads';
import { requestDeviceCheck } from '@/services/identity/device-removal-watch';
import type { createCallSignalIntake } from '@/services/relay/dispatch/call-signal-intake';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import { createMessageWireActions } from '@/services/relay/message-wire-actions';
import { createPlaintextSender, type SentMessage } from '@/services/relay/plaintext-sender';
import { createReceiptDispatcher } from '@/services/relay/receipts/receipt-dispatcher';
import * as receiptLedger from '@/services/relay/receipts/receipt-ledger';
import { warmStoreDevices } from '@/services/store/device-roster';
import { createOwnDeviceNotices } from './own-device-notices';
import { createSideWires } from './side-wires';

export type RelaySending = ReturnType<typeof createRelaySending>;

/**
 * Creates what sends messages to single people and to the user's other devices. All of them go
 * through `sendPlaintext`. Messages to groups are sent by `GroupFlows`.
 */
export function createRelaySending(
  account: RunningAccount,
  { takeSignal }: Pick<ReturnType<typeof createCallSignalIntake>, 'takeSignal'>,
) {
  const chats = appCore.messages;
  const { send: sendPlaintext } = createPlaintextSender({
    account,
    callTiming,
    requestDeviceCheck,
  });
  const calls = createSignalingClient({
    async send(peer, payload, messageType, meetingGroupId) {
      const sent = await sendPlaintext(peer, payload, { messageType, meetingGroupId });
      return sent?.seq ?? -1;
    },
    warmInviteTargets(peer, { includeSelf = true } = {}) {
      const own = account.session()?.did;
      warmStoreDevices(peer);
      if (includeSelf && own && bodyOf(own) !== bodyOf(peer)) warmStoreDevices(own);
    },
    onSignal: takeSignal,
  });

  return {
    sendPlaintext,
    calls,
    ...createReceiptDispatcher({ account, chats, receipts: receiptLedger, sendPlaintext }),
    ...createMessageWireActions({ account, sendPlaintext }),
    ...createOwnDeviceNotices({ account, sendPlaintext }),
    ...createSideWires({ account, meetingAnswers, signaling: calls, sendPlaintext }),

    async send(
      peer: Did,
      text: string,
      { order, reuseSeq, takeClock, keepOrder }: TextAttempt = {},
    ): Promise<SendConfirmation> {
      const deviceHex = account.session()?.deviceId ?? '';
      const orderOf = ({ seq, hlc }: SentMessage) => ({ ...hlc, dev: deviceHex, seq });
      // The number and clock of an earlier attempt to send this text. They don't count if this
      // phone had another device id then, because the present one may already have used that
      // number.
      const former = order?.dev === deviceHex ? order : undefined;
      const sent = await sendPlaintext(peer, frameText(text), {
        reuseSeq: order ? former?.seq : reuseSeq,
        reuseHlc: former && { l: former.l, c: former.c },
        takeClock,
        beforePublish: async (message) => keepOrder?.(orderOf(message)),
      });
      return sent ? { seq: sent.seq, deviceHex, order: orderOf(sent) } : { seq: -1, deviceHex };
    },
  };
}
