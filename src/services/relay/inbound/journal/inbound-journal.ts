import { bytesToHex } from '@noble/hashes/utils.js';
import type { MessageApi } from '@/core/message-api';
import { chatDiag } from '@/core/message-deps';
import { canonicalDid, type Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import type * as PastBlocks from '@/services/contacts/past-blocks';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { isPassing } from '@/services/http/refusals';
import type { MessageDispatcher } from '@/services/relay/dispatch/message-dispatcher';
import { createKeyRequestBatches } from '@/services/relay/inbound/key-request-batches';
import { mergeMessages } from '@/services/relay/inbound/merge-messages';
import type { JournalMessages } from '@/services/relay/inbound/receive-batch';
import {
  counterpartOf,
  journalIdOf,
  type RelayEnvelope,
  senderAddress,
} from '@/services/relay/inbound/relay-envelope';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import { messageKind } from '@/services/wire/message-kinds';
import { MSG_TYPE } from '@/services/wire/message-types';
import type * as ContactStore from '@/state/contacts';
import type { PendingHead, PendingInboundItem } from './create-pending-inbound-dao';
import {
  headOf,
  isWorthKeeping,
  openedMessage,
  ownHexOf,
  rowOf,
  sessionGens,
} from './journal-rows';
import type { Journal } from './open-journal';
import type { OwedMessages } from './owed-messages';

/** After this many failed attempts to add a message to its conversation, it is given up. */
const MERGE_TRIES = 3;
const ERROR_LENGTH = 120;

/** How a message reached this device. "waku": live, over a relay. */
export type ReceiveSource = 'waku' | 'push' | 'store';

type JournalStore = Omit<Journal, 'listByDevice' | 'notePendingFailure'>;

export interface InboundJournalPorts {
  account: Pick<RunningAccount, 'session' | 'sameAccount'>;
  chats: Pick<
    MessageApi,
    'isPersistReady' | 'isAllWritten' | 'beginMergeBatch' | 'endMergeBatch' | 'flushMergeBatch'
  >;
  dispatcher: MessageDispatcher;
  contactStore: Pick<typeof ContactStore, 'isBlocked'>;
  pastBlocks: Pick<typeof PastBlocks, 'startOfBlock' | 'hadBlockEnded'>;
  owed: Pick<OwedMessages, 'placeOwed'>;
  /** The journal's storage. `open` gives null while the identity's database isn't open. */
  store: { open(did: Did): JournalStore | null };
}

export type InboundJournal = ReturnType<typeof createInboundJournal>;

/**
 * Saves received messages before the keys that decrypted them are deleted, and keeps each until it
 * is part of its conversation. If anything interrupts that, the message is added later.
 */
export function createInboundJournal(ports: InboundJournalPorts) {
  const { account, chats, contactStore, pastBlocks, dispatcher, owed, store } = ports;
  const withKeyRequests = createKeyRequestBatches();
  /**
   * The journal's ids of messages whose senders were blocked when this device handled them. They
   * stay in the journal for a while: another device of the user may have lifted the block without a
   * network, and then they belong into the chat.
   */
  const fromBlocked = new Set<string>();

  /**
   * Writes the messages of a batch into the journal. Call it before you save the sessions with
   * which they were decrypted.
   */
  const journalFor =
    (session: DeviceSession): JournalMessages =>
    async (messages, decryptor) => {
      if (!account.sameAccount(session)) {
        throw new Error('account changed: refusing to journal into another account');
      }
      const received = messages.filter((message) => isWorthKeeping(message, session));
      if (received.length === 0) return;
      const journal = store.open(session.did);
      if (!journal) throw new Error('account library not open: cannot journal');

      const ownHex = ownHexOf(session);
      const [peer, ...others] = new Set(received.map((each) => counterpartOf(each, ownHex)));
      const known = await journal.existingMessageIds(
        received.map((message) => headOf(message, ownHex)),
        others.length === 0 ? peer : undefined,
      );
      const fresh = received.filter((message) => !known.includes(journalIdOf(message)));
      const gens = await sessionGens(fresh);
      await journal.journalBatch(
        fresh.map((message) => ({
          ...rowOf(message, ownHex),
          reason: message.plaintext
            ? null
            : (message.failReason ?? decryptor.failReason(message) ?? 'crypto'),
          gen: gens.get(senderAddress(message)) ?? -1,
        })),
      );
    };

  /**
   * Adds a message to its conversation. Returns whether that worked. If not, the journal keeps the
   * message for later.
   */
  async function mergeOne(
    message: RelayEnvelope,
    ownDid: Uint8Array,
    source: ReceiveSource = 'store',
  ): Promise<boolean> {
    const id = journalIdOf(message);
    const isContent = messageKind(message.messageType).handler === 'chat';
    const isBlocked = contactStore.isBlocked(canonicalDid(bytesToHex(message.sender)));
    if (isContent && isBlocked) fromBlocked.add(id);
    else fromBlocked.delete(id);
    try {
      await dispatcher.mergeDecrypted(message, ownDid, source);
      return true;
    } catch (error) {
      const err = messageOf(error).slice(0, ERROR_LENGTH);
      chatDiag('receive', 'warn', '合入失败:账保留,稍后重放', {
        ctx: { id, type: `${message.messageType}`, err },
      });
      // Counts the failed attempt, unless a server was only out of reach: such failures would soon
      // use up the message's tries.
      if (message.plaintext && !isPassing(error)) {
        const ownHex = bytesToHex(ownDid);
        await store
          .open(canonicalDid(ownHex))
          ?.noteMergeFailure(id, counterpartOf(message, ownHex))
          .catch(() => {});
      }
      return false;
    }
  }

  /**
   * Adds a message to its conversation. If it is a request for a group key, answers it, but only
   * once even if it arrives several times at once.
   */
  async function mergeGuarded(
    message: RelayEnvelope,
    ownDid: Uint8Array,
    source: ReceiveSource = 'store',
  ): Promise<boolean> {
    const merge = () => mergeOne(message, ownDid, source);
    const session = account.session();
    const isRequest = message.messageType === MSG_TYPE.GROUP_KEY_REQ && message.plaintext;
    if (!isRequest || !session) return merge();
    return withKeyRequests(session, canonicalDid(bytesToHex(message.sender)), (once) =>
      once(journalIdOf(message), merge),
    );
  }

  /**
   * Call this before messages are added to their conversations, and the returned function
   * afterwards. It removes the added messages from the journal, but for those in `fromBlocked`.
   */
  function openSettlement(session: DeviceSession) {
    const wasReady = chats.isPersistReady();

    return async (merged: readonly RelayEnvelope[]): Promise<void> => {
      // Shows and saves the added messages now, without waiting for other pulls that are still
      // running.
      chats.flushMergeBatch(merged.map((message) => counterpartOf(message, ownHexOf(session))));
      if (!wasReady || !chats.isPersistReady() || !account.sameAccount(session)) return;
      if (!(await chats.isAllWritten())) return;
      const journal = store.open(session.did);
      const opened = merged.filter(({ plaintext }) => plaintext);
      const kept = opened.filter((message) => fromBlocked.delete(journalIdOf(message)));
      for (const sender of new Set(kept.map((message) => bytesToHex(message.sender)))) {
        const ids = kept.filter((each) => bytesToHex(each.sender) === sender).map(journalIdOf);
        const since = pastBlocks.startOfBlock(canonicalDid(sender));
        await journal
          ?.keepFromBlocked(ids, sender, since)
          .catch(logFailure('[journal] texts of a blocked person not marked (ignored):'));
      }
      await journal
        ?.deleteMany(opened.filter((message) => !kept.includes(message)).map(journalIdOf))
        .catch(logFailure('[journal] 删已合入的账失败(下次重放按 id 去重):'));
    };
  }

  async function replayPeerRows(
    peer: Did,
    ownDid: Uint8Array,
    session: DeviceSession,
  ): Promise<readonly RelayEnvelope[]> {
    const journal = store.open(session.did);
    if (!journal) return [];
    const listed = await journal.listByPeer(peer).catch(() => []);
    const isBlocked = contactStore.isBlocked(peer);
    const isDue = ({ isOpened, blockedSince, firstSeen }: PendingHead) =>
      isOpened &&
      (blockedSince === null ||
        (!isBlocked && pastBlocks.hadBlockEnded(peer, blockedSince, firstSeen)));
    const rows = await journal.read(listed.filter(isDue)).catch(() => []);
    const lost = rows.filter(({ tries }) => tries >= MERGE_TRIES);
    if (lost.length > 0 && chats.isPersistReady()) await giveUp(journal, peer, lost);

    const messages = rows.filter(({ tries }) => tries < MERGE_TRIES).flatMap(openedMessage);
    if (messages.length === 0) return [];
    chatDiag('receive', 'info', '收件箱重放:解开但未合入的消息', {
      ctx: { peer: peer.slice(-8), n: `${messages.length}` },
    });
    const journalled = { account, chats, journal: { mergeGuarded, openSettlement } };
    const merged = await mergeMessages(journalled, messages, ownDid, session);
    return merged === 'over' ? [] : messages;
  }

  async function giveUp(
    journal: JournalStore,
    peer: Did,
    rows: readonly PendingInboundItem[],
  ): Promise<void> {
    const ids = rows.map(({ id }) => id);
    for (const row of rows) owed.placeOwed(row);
    // Saves the notices that the chat shows in place of these messages now, even if other changes
    // are held back, because the journal forgets the messages next.
    chats.flushMergeBatch([peer]);
    await journal.deleteMany(ids).catch(() => {});
    chatDiag('receive', 'error', '收件箱:合入反复失败,已放弃并显示为无法接收', {
      ctx: { peer: peer.slice(-8), n: `${ids.length}`, ids: ids.join(',') },
    });
  }

  return {
    journalFor,
    mergeGuarded,
    mergeOne,
    openSettlement,

    /**
     * Adds decrypted messages that are still in the journal to their conversations. Returns them,
     * because their senders may not have a receipt yet.
     */
    replayDecrypted: (
      peer: Did,
      ownDid: Uint8Array,
      session: DeviceSession,
    ): Promise<readonly RelayEnvelope[]> =>
      withKeyRequests(session, peer, () => replayPeerRows(peer, ownDid, session)),
  };
}
