import type { MessageApi } from '@/core/message-api';
import { chatDiag } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { sentTime } from '@/services/chat/display-time';
import { accountIks } from '@/services/relay/account-iks';
import {
  isCountable,
  isTerminal,
  wantsPlaceholder,
} from '@/services/relay/inbound/protocol-policy';
import { envelopeFromMessage } from '@/services/relay/inbound/relay-envelope';
import { decodeMessage } from '@/services/wire/relay-codec';
import {
  nameInChat,
  type PendingHead,
  type PendingInboundItem,
} from './create-pending-inbound-dao';
import type { Journal } from './open-journal';

/**
 * After this many failed attempts to decrypt a message, the chat may show that it can't be read.
 */
const TRIES_UNTIL_SHOWN = 3;

export interface OwedMessagesPorts {
  /**
   * The signed-in identity's journal. Null while messaging is stopped or the database is closed.
   */
  open(): Pick<Journal, 'listByPeer' | 'listByDevice' | 'read' | 'deleteMany'> | null;
  chats: Pick<
    MessageApi,
    'isPersistReady' | 'appendUndecryptable' | 'allowsIncomingMsg' | 'flushMergeBatch'
  >;
}

export type OwedMessages = ReturnType<typeof createOwedMessages>;

/** Handles messages that have arrived but can't be decrypted. The user must learn of them. */
export function createOwedMessages({ open, chats }: OwedMessagesPorts) {
  /**
   * Adds a line to the conversation in place of a message that can't be decrypted. Returns false if
   * the message gets no line.
   */
  function placeOwed(row: PendingInboundItem): boolean {
    const isFalse = row.reason === 'forged' || row.reason === 'unproven';
    if (!row.peerDid || isFalse || !wantsPlaceholder(row.messageType)) return false;
    // If the peer may not write to the user, the chat doesn't mention their unreadable messages,
    // because that could bring back a deleted conversation. It does mention those from the user's
    // other devices.
    const isFromPeer = row.senderHex === bodyOf(row.peerDid);
    const time = timeOf(row);
    if (isFromPeer && !chats.allowsIncomingMsg(row.peerDid, time.ts)) return false;
    chats.appendUndecryptable(row.peerDid, { id: nameInChat(row), ...time });
    return true;
  }

  return {
    placeOwed,

    /**
     * Whether the journal may have messages of the peer. For most peers it has none, and the caller
     * can skip all that it does with such messages.
     */
    async keepsAny(peer: Did): Promise<boolean> {
      const rows = await open()
        ?.listByPeer(peer)
        .catch(() => null);
      return rows?.length !== 0;
    },

    /**
     * Gives up messages that couldn't be decrypted or shown for too long: deletes them from the
     * journal. If they couldn't be decrypted, the chat then says so.
     */
    async sweepTerminal(peer: Did): Promise<void> {
      const journal = open();
      if (!journal || !chats.isPersistReady()) return;
      const rows = await journal.listByPeer(peer).catch(() => []);
      const over = rows.filter((row) => isTerminal(row, serverTimeNow()));
      if (over.length === 0) return;

      // Anybody can send messages in the names of hundreds of invented people, and notices about them
      // would begin as many chats. So the store is asked whether it knows the sender's account key.
      const key = await accountIks.getPeerAccountIk(bodyOf(peer)).catch(() => null);
      if (key === null) return;
      const isInvented = ({ reason }: PendingHead) => key === '' && reason === 'no-ik';
      const unread = over.filter((row) => !row.isOpened && !isInvented(row));
      for (const row of await journal.read(unread)) placeOwed(row);
      // Saves the notices of unreadable messages now instead of at the end of a running batch,
      // because the journal forgets these messages next.
      chats.flushMergeBatch([peer]);
      await journal.deleteMany(over.map(({ id }) => id));
      chatDiag('receive', 'warn', '收件箱终局:超过保留期,回不来的已显示为无法接收', {
        ctx: { peer: peer.slice(-8), n: `${over.length}`, seqs: seqsOf(over) },
      });
    },

    /**
     * Shows a line for each message of the device that several attempts couldn't decrypt. The
     * messages stay in the journal, because some may still be decrypted.
     */
    async showOwedAsUnreceivable(peer: DidHex, deviceHex: string): Promise<void> {
      const journal = open();
      const heads = await journal?.listByDevice(peer, deviceHex).catch(() => []);
      const failed = (heads ?? []).filter(
        ({ isOpened, reason, tries }) =>
          !isOpened && isCountable(reason) && tries >= TRIES_UNTIL_SHOWN,
      );
      const owed = (await journal?.read(failed).catch(() => [])) ?? [];
      if (owed.length === 0) return;
      const placeholders = owed.filter(placeOwed).length;
      chatDiag('receive', 'warn', '会话判死:欠账保留,回不来的显示为无法接收', {
        ctx: {
          peer: peer.slice(0, 8),
          dev: deviceHex.slice(0, 8),
          owed: `${owed.length}`,
          placeholders: `${placeholders}`,
          seqs: seqsOf(owed),
        },
      });
    },
  };
}

export const seqsOf = (rows: readonly PendingHead[]): string =>
  rows.map(({ seq }) => seq).join(',');

/**
 * Decides where the notice about an unreadable message stands in the chat: at the time of sending,
 * if that can be read, otherwise at that of arrival.
 */
function timeOf({ wire, deviceHex, seq, firstSeen }: PendingInboundItem) {
  try {
    const envelope = envelopeFromMessage(decodeMessage(wire));
    return { ts: sentTime(envelope), order: { ...envelope.hlc, dev: deviceHex, seq } };
  } catch {
    return { ts: firstSeen };
  }
}
