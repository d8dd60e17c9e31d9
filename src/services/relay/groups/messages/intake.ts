import type { Message } from '@/services/wire/relay-codec';

/** A message was left out because of what the store said about its sender. */
export interface Doubt {
  /** The body of the sender's DID or, in a private group, their signing key. */
  sender: string;
  /** The store's word: the sender's account key, or that they are no member. */
  word: string;
}

/** The store's word on somebody who isn't in its list of members. */
export const NO_MEMBER = 'no member';

/**
 * What became of a message. "key": it brought a key. "held": it waits for the key of that epoch.
 * "doubt": it was left out, but the store may have lied about its sender.
 */
export type Intake = 'done' | 'key' | { held: number } | { doubt: Doubt };

/** Processes what the store has of one group. */
export interface GroupReader {
  /** Call this before each page is fetched, because members may have joined since the last one. */
  newPage(): void;
  /** Looks up what the messages of a page need. Never fails. */
  prepare(messages: readonly Message[]): Promise<void>;
  /**
   * Fails if it can't be decided now what to do with the message, so that the message has to come
   * again.
   */
  process(message: Message): Promise<Intake>;
  /** Asks the store again about a sender, see `Doubt`. Fails if the store doesn't answer. */
  wordOn(sender: string): Promise<string>;
  /** Whether messages of one of these epochs no longer have to wait. */
  revisit(epochs: readonly number[]): Promise<boolean>;
}

/** What became of a live message. "ask": only the store can tell whether it counts. */
export type LiveIntake = 'taken' | 'ask';
