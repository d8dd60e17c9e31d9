import type { MessageCommands } from '@/core/message-commands';
import type { Did } from '@/lib/did';
import type { ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import type { createOutgoingMessages } from '@/services/chat/messages/outgoing-messages';
import type { Outbox } from '@/services/chat/outbox';
import type { OutboxDao } from '@/services/chat/outbox-dao';
import type { mediaSender } from '@/services/media/media-sender';
import type { AccountDb } from '@/state/db/create-account-db';
import type { MediaSendTasks } from './media-send-tasks';

export interface MediaSendMeta {
  kind?: 'image' | 'video' | 'voice' | 'file';
  /** Of a file, as are the name and the caption. A picture with a caption goes as an album. */
  size?: number;
  name?: string;
  caption?: string;
  durationMs?: number;
}

/** A picture, or a video if it has a duration, even of 0. */
export interface AlbumItem {
  uri: string;
  mime: string;
  w?: number;
  h?: number;
  durationMs?: number;
  /** What an earlier attempt has uploaded already. */
  uploaded?: MediaItem;
}

/** Only what was found before there is a message. What goes wrong later shows in its status. */
export interface MediaSendFailure {
  ok: false;
  reason: 'unavailable' | 'too-large' | 'no-space';
  maxBytes?: number;
}

export type MediaSendResult = { ok: true } | MediaSendFailure;

export interface MediaOutgoingPorts {
  fileTasks: MediaSendTasks;
  /** Own texts, among which media have their place. */
  texts: Pick<ReturnType<typeof createOutgoingMessages>, 'waiting' | 'publish' | 'confirm'> & {
    resendText: MessageCommands['resend'];
  };
  /** Its generation changes with the identity. */
  outbox: Pick<Outbox, 'generation'>;
  outboxHoldInfo: OutboxDao['outboxHoldInfoOf'];
  removeOutbox: OutboxDao['removeOutbox'];
  /** Null while nothing can be written. */
  persistable(): AccountDb | null;
  /** Fails when it can't be written; `persistMsg` never does. */
  upsertMessage(db: AccountDb, conversationId: string, message: ChatMessage): Promise<unknown>;
  persistMsg(conversationId: string, message: ChatMessage): Promise<void>;
  persistDelMsg(conversationId: string, id: MessageRowId): void;
  /** Groups give their messages back, and these have to stay away. */
  noteDeleted(messages: readonly ChatMessage[]): void;
  /** Deletes whatever deleted messages have left on this device. */
  removeDeletedCopies(db: AccountDb, owner: Did): Promise<void>;
  /** Brings back a conversation that was hidden or deleted. */
  reviveConvOnSend(conversationId: string): void;
  /** Asks for the messages of a peer again. Null while the relay service isn't running. */
  retryHandler(): ((peer: Did) => unknown) | null;
  /** Only who sends media needs it. */
  loadSender(): Promise<typeof mediaSender>;
}
