import { bodyOf, type Did } from '@/lib/did';
import type { Conversation } from '@/services/chat/chat-records';
import { AppCoreError } from './app-core-error';
import type { CommandShare, MessageCommands } from './message-commands';
import { serverTimeNow } from './server-clock';

/** A merge may wait for a server, and what people write meanwhile has to show. */
const LONGEST_SILENCE_MS = 100;
/** Drawing what others write takes one part of the time, and what people do has these. */
const PARTS_FREE = 4;
const LONGEST_REST_MS = 400;

type ConversationTest = (conversationId: string) => boolean;

/**
 * The conversations of the signed-in identity as the screens show them, and the commands with which
 * services fill and change them. It holds no message logic itself.
 */
export class MessageState {
  /** The chat store writes these fields, and then calls `emit`. */
  conversations: readonly Conversation[] = [];
  ownerDid: Did | null = null;
  loading = false;
  loaded = false;
  /** The conversation on screen. */
  activeConversationId: string | null = null;
  /** The number of the last local id, also taken for the order of what is written here. */
  idSequence = 0;

  syncing = false;
  /** The first offline sync of this owner has finished. */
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
  /** After each announcement. What others write meanwhile waits for its end. */
  private rest: ReturnType<typeof setTimeout> | undefined;
  /** What screens go on showing until then. */
  private held: readonly Conversation[] | undefined;
  private readonly batchConversations = new Set<string>();

  /** Unique among all ids of this state, whatever their prefix. */
  nextLocalId(prefix: string): string {
    this.idBase ||= serverTimeNow().toString(36);
    this.idSequence += 1;
    return `${prefix}${this.idBase}-${this.idSequence}`;
  }

  /** A command bound again replaces the earlier one. */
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

  /** `persistMerged` writes what was held back since a merge batch began. */
  bindPersistence(
    persist: (conversationId: string) => void,
    persistMerged: (isDue: ConversationTest) => void = () => {},
  ): void {
    this.persistConversationNow = persist;
    this.persistMergedNow = persistMerged;
  }

  /** Until the outermost batch ends, conversations aren't written, and rarely announced. */
  beginMergeBatch(): void {
    this.batchDepth += 1;
  }

  /** Belongs into a `finally`, or nothing is written any more. */
  endMergeBatch(): void {
    this.batchDepth = Math.max(0, this.batchDepth - 1);
    if (this.batchDepth === 0) this.release(() => true);
  }

  /**
   * Writes and announces now what messages of these peers can have changed, whoever's batch goes
   * on: the conversations with them, and those of groups, whose keys and receipts they bring.
   */
  flushMergeBatch(peers: readonly Did[]): void {
    if (!this.isMerging) return;
    const bodies = new Set(peers.map(bodyOf));
    const due = this.conversations.filter(({ did }) => !did || bodies.has(bodyOf(did)));
    const ids = new Set(due.map(({ id }) => id));
    this.release((id) => ids.has(id));
  }

  private release(isDue: ConversationTest): void {
    this.persistMergedNow(isDue);
    for (const id of [...this.batchConversations].filter(isDue)) {
      this.batchConversations.delete(id);
      this.persistConversationNow(id);
    }
    this.announcePending();
  }

  private announcePending(): void {
    if (!this.batchEmitPending) return;
    this.batchEmitPending = false;
    this.announce();
  }

  private announce(): void {
    clearTimeout(this.rest);
    const start = performance.now();
    // Screens are drawn before any timer ends.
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

  get isMerging(): boolean {
    return this.batchDepth > 0;
  }

  /** Announces a change of the conversations. */
  emit(): void {
    this.held = undefined;
    if (this.batchDepth === 0) {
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
    if (this.batchDepth > 0) this.batchConversations.add(id);
    else this.persistConversationNow(id);
  }

  replace(id: string, update: (conversation: Conversation) => Conversation): void {
    this.conversations = changed(this.conversations, id, update);
    this.emit();
  }

  /**
   * Like `replace`, for what others write: of a burst, the first is announced at once, and those after
   * it together, the rarer the slower the phone. Any other change announces them too.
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

  /** Forgets the owner, but not how far the sync is. */
  clear(): void {
    this.loading = false;
    this.loaded = false;
    this.conversations = [];
    this.activeConversationId = null;
    this.ownerDid = null;
    this.emit();
  }

  // Arrows, for they are handed to `useSyncExternalStore` as they are.
  readonly subscribe = (listener: () => void) => subscribeTo(this.listeners, listener);
  readonly subscribeSync = (listener: () => void) => subscribeTo(this.syncListeners, listener);
  readonly snapshot = () => this.conversations;
  /** As they were last announced, so that a screen that is drawn for another reason draws no more. */
  readonly shown = () => this.held ?? this.conversations;
  readonly isLoaded = () => this.loaded;
  readonly isSyncing = () => this.syncing;
  readonly hasSynced = () => this.syncedOnce;
}

/** Whoever got hold of it before the chats were read knows it by another id. */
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
