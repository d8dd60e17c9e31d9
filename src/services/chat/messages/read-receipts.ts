import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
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
export function createReadReceipts(ports: ReadReceiptPorts) {
  /**
   * The messages that this device has already reported as read, for each conversation. A single
   * highest number wouldn't do: a message that was lost comes again with its old number.
   */
  const reported = new Map<string, ReadonlySet<string>>();

  /** Returns those messages that weren't reported yet, and notes all of them as reported. */
  function takeNews<Read extends { name: string }>(conversationId: string, read: readonly Read[]) {
    const known = reported.get(conversationId);
    const news = read.filter(({ name }) => !known?.has(name));
    if (news.length > 0) reported.set(conversationId, new Set(read.map(({ name }) => name)));
    return news;
  }

  return {
    direct({ id, did, messages }: Conversation): void {
      const send = ports.readSender();
      if (!send) return;
      const news = takeNews(id, messages.filter(isFromPeer).flatMap(marked));
      if (news.length > 0) send(did, marksOf(news));
    },

    async group({ id, groupId, messages }: Conversation): Promise<void> {
      const send = ports.groupReadSender();
      if (!send || !groupId) return;
      const read = messages.filter(
        (message) => isFromPeer(message) && !message.system && message.senderDid,
      );
      const news = takeNews(id, read.flatMap(marked));
      if (news.length === 0 || (await send(groupId, marksOf(news)))) return;
      // The receipt wasn't sent, so the message numbers in it are forgotten. The next receipt then
      // contains them again.
      reported.delete(id);
    },

    /**
     * Tells a private group which messages the user has read. The receipt names the last read
     * message of every author, even if only one author's messages are newly read.
     */
    privateGroup({ id, groupId, messages }: Conversation): void {
      const send = ports.privacyReadSender();
      if (!send || !groupId) return;
      const read = messages.filter(isFromPeer).flatMap((message) => {
        const { senderSignPub: deviceHex, order } = message;
        const name = privacyReadReference(message);
        return deviceHex && order && name ? { name, deviceHex, seq: order.seq } : [];
      });
      const news = takeNews(id, read);
      if (news.length === 0) return;

      const marks = marksOf(read).map(({ deviceHex, seq }) => ({ signPubHex: deviceHex, seq }));
      const references = news.map(({ name }) => name);
      send(groupId, marks, references).catch((error) => {
        reported.delete(id);
        logFailure('[privacy-read] publish failed')(error);
      });
    },
  };
}

/** Names a message by its id, and its place by the device that sent it. */
const marked = ({ id, order }: ChatMessage) =>
  order?.dev ? { name: id, deviceHex: order.dev, seq: order.seq } : [];

const marksOf = (read: readonly ReceiptMark[]): ReceiptMark[] =>
  Array.from(highestByDevice(read), ([deviceHex, seq]) => ({ deviceHex, seq }));

/** Excludes records that the app wrote itself, such as calls: their order names no device. */
const isFromPeer = ({ fromMe, order }: ChatMessage): boolean =>
  !fromMe && order !== undefined && order.dev !== MADE_HERE;
