import type { MessageState } from '@/core/message-state';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import type { ReceiptMark } from '@/services/chat/codecs/payloads';
import { MADE_HERE } from '@/services/chat/message-order';
import { privacyReadReference } from './message-ids';
import { highestByDevice } from './receipt-exclusions';

/**
 * Tells a member of a private group that this user has read their messages up to a number. The
 * member is named by their signing key.
 */
interface PrivacyReadMark {
  signPubHex: string;
  seq: number;
}

/** The functions that send read receipts. Each is null while the relay service isn't running. */
export interface ReadReceiptPorts {
  readSender(): ((peer: Did, marks: ReceiptMark[]) => unknown) | null;
  /** The function that sends receipts to a group. It resolves to true if the receipt was sent. */
  groupReadSender(): ((groupId: string, marks: ReceiptMark[]) => Promise<unknown>) | null;
  privacyReadSender():
    | ((groupId: string, marks: PrivacyReadMark[], references: string[]) => Promise<unknown>)
    | null;
}

/**
 * Tells the authors how far their messages were read. Sends nothing if there is nothing new to
 * tell.
 */
export function createReadReceipts(state: MessageState, ports: ReadReceiptPorts) {
  /**
   * The messages that this device has already reported as read, for each direct conversation and
   * normal group. A single highest number wouldn't do: a message that was lost comes again with its
   * old number.
   */
  const sent = new Map<string, ReadonlySet<MessageRowId>>();
  /**
   * The messages that this device has already reported as read, for each private group. The keys
   * consist of identity and group.
   */
  const published = new Map<string, ReadonlySet<string>>();

  function takeNews(conversationId: string, read: readonly ChatMessage[]): ReceiptMark[] {
    const known = sent.get(conversationId);
    sent.set(conversationId, new Set(read.map(({ id }) => id)));
    const marks = read.flatMap(({ id, order }) =>
      order?.dev && !known?.has(id) ? { deviceHex: order.dev, seq: order.seq } : [],
    );
    return Array.from(highestByDevice(marks), ([deviceHex, seq]) => ({ deviceHex, seq }));
  }

  return {
    direct({ id, did, messages }: Conversation): void {
      const send = ports.readSender();
      const marks = send ? takeNews(id, messages.filter(isFromPeer)) : [];
      if (marks.length > 0) send?.(did, marks);
    },

    async group({ id, groupId, messages }: Conversation): Promise<void> {
      const send = ports.groupReadSender();
      if (!send || !groupId) return;
      const read = messages.filter(
        (message) => isFromPeer(message) && !message.system && message.senderDid,
      );
      const marks = takeNews(id, read);
      if (marks.length === 0 || (await send(groupId, marks))) return;
      // The receipt wasn't sent, so the message numbers in it are forgotten. The next receipt then
      // contains them again.
      sent.delete(id);
    },

    /**
     * Tells a private group which messages the user has read. The receipt names the last read
     * message of every author, even if only one author's messages are newly read.
     */
    privateGroup({ groupId, messages }: Conversation): void {
      const send = ports.privacyReadSender();
      if (!send || !groupId) return;
      const read = messages.flatMap((message) => {
        const { senderSignPub: deviceHex, order } = message;
        const reference = privacyReadReference(message);
        if (!isFromPeer(message) || !deviceHex || !order || !reference) return [];
        return { deviceHex, seq: order.seq, reference };
      });

      const key = `${state.ownerDid}|${groupId}`;
      const known = published.get(key);
      const current = new Set(read.map(({ reference }) => reference));
      const news = [...current].filter((reference) => !known?.has(reference));
      if (news.length === 0) return;

      published.set(key, current);
      const marks = [...highestByDevice(read)].map(([signPubHex, seq]) => ({ signPubHex, seq }));
      send(groupId, marks, news).catch((error) => {
        published.delete(key);
        logFailure('[privacy-read] publish failed')(error);
      });
    },
  };
}

/** Excludes records that the app wrote itself, such as calls: their order names no device. */
const isFromPeer = ({ fromMe, order }: ChatMessage): boolean =>
  !fromMe && order !== undefined && order.dev !== MADE_HERE;
