import { decodePrivacyLeave } from '@/services/groups/privacy/privacy-leave';
import type { GroupFlows } from '@/services/relay/groups/group-flows';
import type { ReceiveSource } from '@/services/relay/inbound/journal/inbound-journal';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { messageKind } from '@/services/wire/message-kinds';
import { MSG_TYPE } from '@/services/wire/message-types';
import { type IncomingCallPorts, mergeCall, noteCallRef } from './incoming-calls';
import { type IncomingContentPorts, mergeContent } from './incoming-content';
import { applyReceipt, type IncomingReceiptPorts } from './incoming-receipts';
import { createMissedTexts, type MissedTextPorts } from './missed-texts';
import { applySyncNotice, type OwnNoticePorts } from './own-notices';
import { readReceived } from './received-message';

export type { InboundCall } from './incoming-calls';

export type MessageDispatcherPorts = OwnNoticePorts &
  IncomingCallPorts &
  IncomingContentPorts &
  IncomingReceiptPorts &
  MissedTextPorts & {
    groups: Pick<
      GroupFlows,
      'applyLeave' | 'ingestGroupKey' | 'onGroupKeyReq' | 'applyMemberReceipt'
    >;
  };

export type MessageDispatcher = ReturnType<typeof createMessageDispatcher>;

/**
 * Hands a received 1:1 message to the part of the app that handles its type. If that fails, the
 * message stays in the journal and comes again, so every handler must accept a message twice.
 */
export function createMessageDispatcher(ports: MessageDispatcherPorts) {
  const leaveOutMissed = createMissedTexts(ports);

  async function mergeDecrypted(
    message: RelayEnvelope,
    ownBody: Uint8Array,
    source: ReceiveSource = 'store',
  ): Promise<void> {
    const { messageType, plaintext, sender } = message;
    const received = readReceived(message, ownBody);
    const { fromSelf, toSelf, ownDid } = received;
    const isOwnNotice = fromSelf && toSelf;

    const leave =
      messageType === MSG_TYPE.SYSTEM && plaintext ? decodePrivacyLeave(plaintext) : undefined;
    if (leave) {
      if (isOwnNotice) await ports.groups.applyLeave(ownDid, leave.groupId, leave.signPub);
      return;
    }
    const { handler } = messageKind(messageType);
    if (handler === 'account') {
      if (isOwnNotice && plaintext) await applySyncNotice(ports, received, plaintext);
      return;
    }

    noteCallRef(ports, received);
    if (handler === 'calls' || handler === 'meetings') return mergeCall(ports, received, source);
    if (handler === 'receipts') {
      if (!fromSelf) await applyReceipt(ports, received, source);
      return;
    }
    // Messages that couldn't be decrypted stay in the journal, and are tried again.
    if (!plaintext) return;

    // Also for group keys, because the receipt for one acknowledges earlier texts, too.
    if (!fromSelf && handler !== 'group receipts') leaveOutMissed(received);
    if (handler === 'group keys') await ports.groups.ingestGroupKey(sender, plaintext);
    else if (handler === 'group key requests') {
      if (toSelf) await ports.groups.onGroupKeyReq(sender, plaintext);
    } else if (handler === 'group receipts') {
      if (!fromSelf) ports.groups.applyMemberReceipt(received.senderDid, plaintext);
    } else await mergeContent(ports, received, plaintext);
  }

  return { mergeDecrypted };
}
