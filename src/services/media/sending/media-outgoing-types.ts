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
  /** Size, name and caption are only for files. A picture with a caption is sent as an album. */
  size?: number;
  name?: string;
  caption?: string;
  durationMs?: number;
}

/** A picture or a video. An item with a duration is a video, even if the duration is 0. */
export interface AlbumItem {
  uri: string;
  mime: string;
  w?: number;
  h?: number;
  durationMs?: number;
  /** The item as an earlier attempt has uploaded it. */
  uploaded?: MediaItem;
}

/** Problems that are found before the message appears. Later ones are shown in its status. */
export interface MediaSendFailure {
  ok: false;
  reason: 'unavailable' | 'too-large' | 'no-space';
  maxBytes?: number;
}

export type MediaSendResult = { ok: true } | MediaSendFailure;

export interface MediaOutgoingPorts {
  fileTasks: MediaSendTasks;
  /**
   * The functions that send the user's texts. They also send media messages and give them their
   * position in the chat.
   */
  texts: Pick<ReturnType<typeof createOutgoingMessages>, 'waiting' | 'publish' | 'confirm'> & {
    resendText: MessageCommands['resend'];
  };
  /**
   * `generation` grows whenever the outbox is stopped. Media messages that are being sent then stop
   * too.
   */
  outbox: Pick<Outbox, 'generation'>;
  outboxHoldInfo: OutboxDao['outboxHoldInfoOf'];
  removeOutbox: OutboxDao['removeOutbox'];
  /** Null while the database can't be written. */
  persistable(): AccountDb | null;
  /** Fails if the message can't be written, unlike `persistMsg`. */
  upsertMessage(db: AccountDb, conversationId: string, message: ChatMessage): Promise<unknown>;
  persistMsg(conversationId: string, message: ChatMessage): Promise<void>;
  /**
   * Deletes a message from the database. If it is also passed as `setAside`, it can return to the
   * chat later.
   */
  persistDelMsg(conversationId: string, id: MessageRowId, setAside?: ChatMessage): void;
  /**
   * Remembers deleted group messages, so that they don't reappear when the relay or the store
   * delivers them again.
   */
  noteDeleted(messages: readonly ChatMessage[]): void;
  /** Deletes the files that deleted messages have left on this device. */
  removeDeletedCopies(db: AccountDb, owner: Did): Promise<void>;
  /** Shows a hidden or deleted conversation again. */
  reviveConvOnSend(conversationId: string): void;
  /**
   * Returns the function that tries again to decrypt a peer's messages. Null while the relay
   * service isn't running.
   */
  retryHandler(): ((peer: Did) => unknown) | null;
  /** Loads the code for uploads, which is only needed when media are sent. */
  loadSender(): Promise<typeof mediaSender>;
}
