import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { receivedMessageName } from '@/lib/received-values';
import { conversationById } from '@/services/chat/messages/in-memory';
import { CallTerminal } from '@/services/wire/gen/signal-v1-meeting';
import type { AccountDb } from '@/state/db/create-account-db';
import type { mergeTerminal, TerminalObservation } from './call-terminal';
import type { ChatDao } from './chat-dao';
import type { CallRecord, ChatMessage, Conversation, MessageRowId } from './chat-records';
import { insertLoaded, insertSorted, MADE_HERE } from './message-order';
import { watermarkAfterIncoming, withUnread } from './unread';

export interface CallRecordEntry
  extends Pick<CallRecord, 'result' | 'mediaType' | 'durationMs' | 'handled'> {
  meetingId?: string;
  observation?: TerminalObservation;
  /** The user's own identity, to which the call belongs. */
  accountDid?: Did;
  ts?: number;
  notificationRef?: string;
  outgoing: boolean;
  text: string;
}

export interface CallRecordNotice {
  peerDid: Did;
  ref: MessageRowId;
  message: ChatMessage;
  notificationRef?: string;
}

export interface CallTimelinePorts
  extends Pick<
    ChatDao,
    | 'upsertMessage'
    | 'upsertConversation'
    | 'loadCallRecord'
    | 'hasMessage'
    | 'updateCallRecordPreview'
  > {
  /** The identity's database, or null while it can't be written. */
  persistable(): AccountDb | null;
  persistMsg(conversationId: string, message: ChatMessage): void;
  mergeTerminal: typeof mergeTerminal;
  addConversation(peer: Did): string;
  reviveConv(conversationId: string): void;
  isAppForeground(): boolean;
  notifyCallRecord(notice: CallRecordNotice): void;
}

interface KnownRecord {
  convId: string;
  message: ChatMessage;
}

/**
 * Keeps one record for each call, and corrects it when a more reliable report of the call's end
 * arrives.
 */
export function createCallTimeline(state: MessageState, ports: CallTimelinePorts) {
  const inTurn = createQueue();

  function findRecord(id: MessageRowId) {
    for (const conversation of state.conversations) {
      const message = conversation.messages.find((entry) => entry.id === id);
      if (message) return { convId: conversation.id, peerDid: conversation.did, message };
    }
    return null;
  }

  async function append(
    peer: Did,
    entry: CallRecordEntry,
    isCurrent: () => boolean,
  ): Promise<void> {
    const { meetingId, observation } = entry;
    const ofMeeting = meetingId && receivedMessageName(`call:${meetingId}`);
    const id = ofMeeting || state.nextLocalId('m');
    const seq = ofMeeting ? undefined : state.idSequence;
    const db = meetingId ? ports.persistable() : null;
    if (observation && !db) throw new Error('call history database is not ready');

    const shown = findRecord(id);
    if (shown && observation && !isSame(shown.peerDid, peer)) {
      throw new Error('call history peer mismatch');
    }
    if (observation && db) {
      const known = shown ?? (await loadRecord(db, id, peer));
      if (!isCurrent()) return;
      if (known) return merge(db, known, entry, observation, isCurrent);
    } else if (shown || (db && (await ports.hasMessage(db, id, peer)))) {
      return;
    }
    if (isCurrent() && !findRecord(id)) await create(db, id, seq, peer, entry, isCurrent);
  }

  async function loadRecord(db: AccountDb, id: MessageRowId, peer: Did) {
    const stored = await ports.loadCallRecord(db, id, peer);
    if (stored?.peerDid && !isSame(stored.peerDid, peer)) {
      throw new Error('persisted call history peer mismatch');
    }
    return stored;
  }

  async function merge(
    db: AccountDb,
    { convId, message }: KnownRecord,
    entry: CallRecordEntry,
    observation: TerminalObservation,
    isCurrent: () => boolean,
  ): Promise<void> {
    const { decision } = ports.mergeTerminal(observationOf(message), observation);
    if (decision === 'conflict') {
      console.warn('[chats] conflicting call terminal retained', message.id);
    }
    if (decision !== 'replace') return ports.updateCallRecordPreview(db, convId, message);

    const conversation = conversationById(state, convId);
    const better = withEntry(message, entry, isRead(conversation, message));
    await ports.upsertMessage(db, convId, better);
    await ports.updateCallRecordPreview(db, convId, better);
    if (!isCurrent() || !findRecord(message.id)) return;
    state.replace(convId, (current) => {
      const messages = insertSorted(
        current.messages.filter(({ id }) => id !== better.id),
        better,
      );
      return withUnread({ ...current, messages });
    });
    state.persistConversation(convId);
  }

  async function create(
    db: AccountDb | null,
    id: MessageRowId,
    localSeq: number | undefined,
    peer: Did,
    entry: CallRecordEntry,
    isCurrent: () => boolean,
  ): Promise<void> {
    const convId = ports.addConversation(peer);
    ports.reviveConv(convId);
    const ts = entry.ts ?? serverTimeNow();
    if (localSeq === undefined) state.idSequence += 1;
    const order = { l: ts, c: 0, dev: MADE_HERE, seq: localSeq ?? state.idSequence };
    const { outgoing: fromMe, text, observation, notificationRef } = entry;
    const message = { id, fromMe, text, ts, order, call: callOf(entry, entry.handled) };

    const conversation = conversationById(state, convId);
    if (observation && db && conversation) {
      await ports.upsertConversation(db, conversation, serverTimeNow());
      await ports.upsertMessage(db, convId, message);
      if (!isCurrent()) return;
    }
    state.replace(convId, (current) => withRecord(current, message));
    if (!observation) ports.persistMsg(convId, message);
    state.persistConversation(convId);
    try {
      ports.notifyCallRecord({ peerDid: peer, ref: id, message, notificationRef });
    } catch (error) {
      logFailure('[chats] Call record notification failed:')(error);
    }
  }

  function withRecord(conversation: Conversation, message: ChatMessage): Conversation {
    const messages = insertLoaded(conversation, message);
    if (messages === conversation.messages) return conversation;
    if (message.fromMe || message.call?.result === 'answered') return { ...conversation, messages };
    const isOpen = state.activeConversationId === conversation.id && ports.isAppForeground();
    const lastReadTs = watermarkAfterIncoming(conversation.lastReadTs ?? 0, message.ts, isOpen);
    return withUnread({ ...conversation, messages, lastReadTs });
  }

  return {
    /**
     * Adds the record of a call to the chat with `peer`. Fails if the call belongs to another
     * identity. With `observation`, also fails if the record can't be written.
     */
    appendCallRecord(peer: Did, entry: CallRecordEntry): Promise<void> {
      const owner = state.ownerDid;
      const isCurrent = () => state.ownerDid === owner;
      return inTurn(async () => {
        if (!isCurrent()) return;
        if (entry.accountDid && !(owner && isSame(entry.accountDid, owner))) {
          throw new Error('call history account is not ready');
        }
        await append(peer, entry, isCurrent);
      });
    },
  };
}

const isSame = (a: Did, b: Did): boolean => didHex(a) === didHex(b);

const isRead = (conversation: Conversation | undefined, { ts }: ChatMessage): boolean =>
  conversation !== undefined && ts <= (conversation.lastReadTs ?? 0);

function observationOf({ call }: ChatMessage): TerminalObservation | null {
  if (!call?.terminal) return null;
  const { origin, value } = call.terminal;
  return { origin, terminal: CallTerminal.fromJSON(value) };
}

/**
 * Updates the record of a call. It stays read if the user has read it or answered the call on this
 * device, even if the call's result changes later.
 */
function withEntry(message: ChatMessage, entry: CallRecordEntry, isRead: boolean): ChatMessage {
  const ts = entry.ts ?? message.ts;
  const order = { c: 0, dev: MADE_HERE, seq: 0, ...message.order, l: ts };
  const call = callOf(entry, message.call?.handled || entry.handled || isRead);
  return { ...message, text: entry.text, fromMe: entry.outgoing, ts, order, call };
}

const callOf = (
  { result, mediaType, durationMs, observation }: CallRecordEntry,
  handled = false,
): CallRecord => ({
  ...{ result, mediaType, durationMs },
  ...(handled && { handled }),
  ...(observation && {
    terminal: { origin: observation.origin, value: CallTerminal.toJSON(observation.terminal) },
  }),
});
