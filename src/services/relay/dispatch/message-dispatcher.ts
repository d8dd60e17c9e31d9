import type { MessageCommands } from '@/core/message-commands';
import type { Did } from '@/lib/did';
import { decodeGroupReceipt } from '@/services/chat/codecs/payloads';
import { decodePrivacyLeave } from '@/services/groups/privacy/privacy-leave';
import { isAnyCallMessageType } from '@/services/relay/call-signal';
import type { ReceiveSource } from '@/services/relay/inbound/journal/inbound-journal';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { MSG_TYPE } from '@/services/wire/message-types';
import { type IncomingCallPorts, mergeCall, noteCallRef } from './incoming-calls';
import { type IncomingContentPorts, mergeContent } from './incoming-content';
import { applyReceipt, type IncomingReceiptPorts } from './incoming-receipts';
import { applySyncNotice, type OwnNoticePorts } from './own-notices';
import { readReceived } from './received-message';

export type { InboundCall } from './incoming-calls';

export interface MessageDispatcherPorts
  extends OwnNoticePorts,
    IncomingCallPorts,
    IncomingReceiptPorts,
    IncomingContentPorts,
    Pick<MessageCommands, 'markGroupSentRead'> {
  /** This identity has left a private group on another device. */
  applyPrivacyLeave(did: Did, groupId: string, admissionId: string): Promise<unknown>;
  ingestGroupKey(sender: Uint8Array, plaintext: Uint8Array): Promise<unknown>;
  onGroupKeyReq(sender: Uint8Array, plaintext: Uint8Array): Promise<unknown>;
}

export type MessageDispatcher = ReturnType<typeof createMessageDispatcher>;

/**
 * Hands a received 1:1 message to whom it is for. A failure leaves the message in the journal, from
 * which it comes again: everybody here has to bear seeing it twice.
 */
export function createMessageDispatcher(ports: MessageDispatcherPorts) {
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
      if (isOwnNotice) await ports.applyPrivacyLeave(ownDid, leave.groupId, leave.signPub);
      return;
    }
    if (messageType === MSG_TYPE.ACCOUNT_SYNC) {
      if (isOwnNotice && plaintext) await applySyncNotice(ports, received, plaintext);
      return;
    }

    noteCallRef(ports, received);
    if (isAnyCallMessageType(messageType)) return mergeCall(ports, received, source);
    if (messageType === MSG_TYPE.DELIVERED || messageType === MSG_TYPE.READ) {
      if (!fromSelf) await applyReceipt(ports, received);
      return;
    }
    // The others are kept, and tried again.
    if (!plaintext) return;

    if (messageType === MSG_TYPE.GROUP_KEY_DIST) await ports.ingestGroupKey(sender, plaintext);
    else if (messageType === MSG_TYPE.GROUP_KEY_REQ) {
      if (toSelf) await ports.onGroupKeyReq(sender, plaintext);
    } else if (messageType === MSG_TYPE.GROUP_READ) {
      const { groupId, marks } = decodeGroupReceipt(plaintext);
      if (!fromSelf) ports.markGroupSentRead(groupId, marks);
    } else await mergeContent(ports, received, plaintext);
  }

  return { mergeDecrypted };
}
