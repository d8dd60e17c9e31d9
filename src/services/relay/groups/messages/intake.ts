import type { Message } from '@/services/wire/relay-codec';

/** The reason why a message was left out: what the store said about its sender. */
export interface Doubt {
  /** The hex digits of the sender's DID or, in a private group, their signing key. */
  sender: string;
  /** What the store said about the sender: their account key, or that they are no member. */
  word: string;
}

/** What `word` says about senders who aren't in the store's list of members. */
export const NO_MEMBER = 'no member';

/**
 * What became of a message. "key": it brought a key. "held": it waits for the key of that epoch.
 * "doubt": it was left out, but the store may have lied about its sender.
 */
export type Intake = 'done' | 'key' | { held: number } | { doubt: Doubt };

/** Opens the stored messages of one group. */
export interface GroupReader {
  /**
   * Forgets the list of members before each page is fetched, because somebody may have joined since
   * the last one.
   */
  newPage(): void;
  /** Looks up the senders' keys that are needed to open the messages of a page. Never fails. */
  prepare(messages: readonly Message[]): Promise<void>;
  /**
   * Opens a stored message and adds it to the group's chat. Fails if this device can't decide now
   * whether the message counts. The message then has to be fetched again.
   */
  process(message: Message): Promise<Intake>;
  /**
   * Asks the store again what it says about a sender, to compare it with `Doubt.word`. Fails if the
   * store doesn't answer.
   */
  wordOn(sender: string): Promise<string>;
  /**
   * Whether messages that waited for the key of one of these epochs can now be read, or needn't
   * wait any longer.
   */
  revisit(epochs: readonly number[]): Promise<boolean>;
}

/** What became of a live message. "ask": only the store can tell whether it counts. */
export type LiveIntake = 'taken' | 'ask';
