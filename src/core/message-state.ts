import { bodyOf, type Did } from '@/lib/did';
import { storedMessageName } from '@/lib/received-values';
import type { Conversation, MessageRowId } from '@/services/chat/chat-records';
import { AppCoreError } from './app-core-error';
import type { CommandShare, MessageCommands } from './message-commands';
import { serverTimeNow } from './server-clock';

/**
 * The longest time without an update of the screens while received messages are merged into the
 * chats. Merging may wait for a server, and the user's own messages have to show meanwhile.
 */
const LONGEST_SILENCE_MS = 100;
/**
 * After the screens have drawn received messages, newer ones wait this many times as long as the
 * drawing took. Without the pause, a slow phone would only draw and not react to touches.
 */
const PARTS_FREE = 4;
const LONGEST_REST_MS = 400;

type ConversationTest = (conversationId: string) => boolean;

/**
 * The signed-in identity's conversations as the screens show them, and the commands of the services
 * that fill and change them. This class contains no message logic itself.
 */
export class MessageState {
  /** The chat store writes these fields directly and then calls `emit`. */
  conversations: readonly Conversation[] = [];
  ownerDid: Did | null = null;
  loading = false;
  loaded = false;
  /** The conversation on screen. */
  activeConversationId: string | null = null;
  /**
   * The number of the last local id. It also orders messages that this device has made at the same
   * time.
   */
  idSequence = 0;

  syncing = false;
  /**
   * Whether a sync with the stores has ended or failed since the app started or an identity signed
   * in.
   */
  syncedOnce = false;

  private idBase = '';
  private readonly listeners = new Set<() => void>();
  private readonly syncListeners = new Set<() => void>();
  private readonly commands = new Map<string, unknown>();
  private persistConversationNow = (_id: string): void => {};
  private persistMergedNow = (_isDue: ConversationTest): void => {};

  private batchDepth = 0;
  private batchEmitPending = false;
  private silence: ReturnType<typeof setTimeout> | undefined;
  /**
   * The pause after an update of the screens. Changes from received messages wait until it ends.
   */
  private rest: ReturnType<typeof setTimeout> | undefined;
  /** The conversations that screens still show while newer received messages are held back. */
  private held: readonly Conversation[] | undefined;
  private readonly batchConversations = new Set<string>();

  /** Returns an id that is unique within this state, whatever the prefix is. */
  nextLocalId(prefix: string): MessageRowId {
    this.idBase ||= serverTimeNow().toString(36);
    this.idSequence += 1;
    return storedMessageName(`${prefix}${this.idBase}-${this.idSequence}`);
  }

  /** Registers commands for `requireCommand`. They replace earlier ones with the same name. */
  bindCommands(commands: CommandShare): void {
    for (const [name, command] of Object.entries(commands)) this.commands.set(name, command);
  }

  requireCommand<Name extends keyof MessageCommands>(name: Name): MessageCommands[Name] {
    const command = this.commands.get(name);
    if (command) return command as MessageCommands[Name];
    throw new AppCoreError(
      'ERR_CORE_PORT_MISSING',
      `message command ${name} has not been assembled`,
    );
  }

  /**
   * Sets the functions that write to the database: `persist` writes a conversation without its
   * messages, `persistMerged` the collected new messages of all conversations that pass its test.
   */
  bindPersistence(
    persist: (conversationId: string) => void,
    persistMerged: (isDue: ConversationTest) => void = () => {},
  ): void {
    this.persistConversationNow = persist;
    this.persistMergedNow = persistMerged;
  }

  /**
   * Begins a batch of changes, for example to merge received messages into the chats. Batches can
   * be nested: until the outermost one ends, changed conversations are collected instead of
   * written, and the screens rarely updated.
   */
  beginMergeBatch(): void {
    this.batchDepth += 1;
  }

  /**
   * Ends what `beginMergeBatch` began. Must be called in a `finally`, because conversations are
   * only written afterwards.
   */
  endMergeBatch(): void {
    this.batchDepth = Math.max(0, this.batchDepth - 1);
    if (!this.isMerging) this.release(() => true);
  }

  /**
   * Saves at once what received messages have changed in the chats with `peers` and in all groups,
   * although other messages are still being merged. A peer's message can change a group's chat,
   * because it may contain the group's key or a receipt.
   */
  flushMergeBatch(peers: readonly Did[]): void {
    if (!this.isCollecting) return;
    const bodies = new Set(peers.map(bodyOf));
    const due = this.conversations.filter(({ did }) => !did || bodies.has(bodyOf(did)));
    const ids = new Set(due.map(({ id }) => id));
    this.release((id) => ids.has(id));
  }

  private release(isDue: ConversationTest): void {
    this.writeCollected(isDue);
    this.announcePending();
  }

  /**
   * Writes the received messages and changed conversations that were collected. Call this before
   * the identity changes: its conversations then leave the memory, and could no longer be written.
   */
  writeCollected(isDue: ConversationTest = () => true): void {
    this.persistMergedNow(isDue);
    for (const id of [...this.batchConversations].filter(isDue)) {
      this.batchConversations.delete(id);
      this.persistConversationNow(id);
    }
  }

  private announcePending(): void {
    if (!this.batchEmitPending) return;
    this.batchEmitPending = false;
    this.announce();
  }

  private announce(): void {
    clearTimeout(this.rest);
    const start = performance.now();
    // This timer can't fire before the screens are drawn, so the time until then shows how long
    // drawing took.
    this.rest = setTimeout(() => {
      const drawingMs = performance.now() - start;
      const restMs = Math.min(LONGEST_REST_MS, PARTS_FREE * drawingMs);
      this.rest = setTimeout(() => this.endRest(), restMs);
    });
    notify(this.listeners);
  }

  private endRest(): void {
    this.rest = undefined;
    if (this.held) this.emit();
  }

  /** Whether a batch that `beginMergeBatch` began hasn't ended yet. */
  private get isMerging(): boolean {
    return this.batchDepth > 0;
  }

  /**
   * Whether received messages are collected, to be written to the database together. This is so
   * while a batch is merged into the chats, and in a burst of live messages until the screens show
   * the newest ones. Written one by one, they would delay the saving of what the user writes in the
   * meantime.
   */
  get isCollecting(): boolean {
    return this.isMerging || this.held !== undefined;
  }

  /** Tells the screens that the conversations have changed. */
  emit(): void {
    this.held = undefined;
    if (!this.isMerging) {
      this.writeCollected();
      this.announce();
      return;
    }
    this.batchEmitPending = true;
    this.silence ??= setTimeout(() => {
      this.silence = undefined;
      this.announcePending();
    }, LONGEST_SILENCE_MS);
  }

  persistConversation(id: string): void {
    if (this.isCollecting) this.batchConversations.add(id);
    else this.persistConversationNow(id);
  }

  replace(id: string, update: (conversation: Conversation) => Conversation): void {
    this.conversations = changed(this.conversations, id, update);
    this.emit();
  }

  /**
   * Like `replace`, but for changes that come from other devices. The first of a burst shows
   * immediately; the following ones show together, less often on slow phones. Any other change
   * shows them as well.
   */
  receive(id: string, update: (conversation: Conversation) => Conversation): void {
    const shown = this.shown();
    this.conversations = changed(this.conversations, id, update);
    if (this.rest) this.held = shown;
    else this.emit();
  }

  setSyncing(syncing: boolean): void {
    this.setSyncStatus(syncing, this.syncedOnce);
  }

  markSyncedOnce(): void {
    this.setSyncStatus(this.syncing, true);
  }

  resetSyncStatus(): void {
    this.setSyncStatus(false, false);
  }

  private setSyncStatus(syncing: boolean, syncedOnce: boolean): void {
    if (syncing === this.syncing && syncedOnce === this.syncedOnce) return;
    this.syncing = syncing;
    this.syncedOnce = syncedOnce;
    notify(this.syncListeners);
  }

  /** Removes the identity's conversations from memory, but keeps the sync status. */
  clear(): void {
    this.writeCollected();
    this.loading = false;
    this.loaded = false;
    this.conversations = [];
    this.activeConversationId = null;
    this.ownerDid = null;
    this.emit();
  }

  // These are arrow functions because `useSyncExternalStore` calls them without `this`.
  readonly subscribe = (listener: () => void) => subscribeTo(this.listeners, listener);
  readonly subscribeSync = (listener: () => void) => subscribeTo(this.syncListeners, listener);
  readonly snapshot = () => this.conversations;
  /**
   * The conversations for the screens. In a burst of received messages, the newest ones are held
   * back for a moment.
   */
  readonly shown = () => this.held ?? this.conversations;
  readonly isLoaded = () => this.loaded;
  readonly isSyncing = () => this.syncing;
  readonly hasSynced = () => this.syncedOnce;
}

/**
 * Whether the name is an id of this conversation. A conversation that began before the stored chats
 * were loaded had a temporary id, `begunAs`, which screens may still use.
 */
export const isCalled = ({ id, begunAs }: Conversation, name: string): boolean =>
  id === name || begunAs === name;

const changed = (
  conversations: readonly Conversation[],
  id: string,
  update: (conversation: Conversation) => Conversation,
): Conversation[] =>
  conversations.map((conversation) =>
    isCalled(conversation, id) ? update(conversation) : conversation,
  );

function notify(listeners: ReadonlySet<() => void>): void {
  for (const listener of listeners) listener();
}

function subscribeTo(listeners: Set<() => void>, listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
