import type { Message } from '@/services/wire/relay-codec';

/**
 * Why a group's message isn't shown: the store said something about its sender or key that may be a
 * lie.
 */
export interface Doubt {
  /** The hex digits of the sender's DID or, in a private group, their signing key. */
  sender: string;
  /**
   * What the store said about the sender. A string is their account key, or `NO_MEMBER`. `mutedAt`:
   * they were muted when they wrote the message, at this time. `epoch`: the message's key is
   * missing, and the group has no such epoch yet, or this user joined after it.
   */
  word: string | { mutedAt: number } | { epoch: number };
}

/** Noted in a `Doubt` if the store says that a message's sender isn't a member of the group. */
export const NO_MEMBER = 'no member';

/**
 * What became of a message. "key": it brought a key. "held": it waits for the key of that epoch.
 * "doubt": it was left out because of what the store said about its sender or key, and is read
 * again if that was a lie.
 */
export type Intake = 'done' | 'key' | { held: number } | { doubt: Doubt };

/** Decrypts a group's messages from the store and adds them to the group's chat. */
export interface GroupReader {
  /**
   * Call this for each page of messages from the store, and before `isStillSaid`. Forgets the
   * fetched list of the group's members, because somebody may have joined since.
   */
  newPage(): void;
  /** Looks up the account keys that check the signatures of a page's messages. Never fails. */
  prepare(messages: readonly Message[]): Promise<void>;
  /**
   * Decrypts a stored message and adds it to the group's chat. Fails if that isn't possible now,
   * for example because the store doesn't say whether the sender is a member. The message then has
   * to be fetched again.
   */
  process(message: Message): Promise<Intake>;
  /**
   * A message was left out of the chat because of what the store said about its sender or key.
   * Returns whether the store still says so. Fails if the store can't be asked.
   */
  isStillSaid(doubt: Doubt): Promise<boolean>;
  /**
   * Returns whether the key of one of these epochs has arrived, or needn't be waited for any
   * longer. The caller then reads the messages again that waited for it.
   */
  revisit(epochs: readonly number[]): Promise<boolean>;
}

/**
 * What became of a live message. "ask": it was left out, and has to be fetched from the store,
 * which checks who may write to the group.
 */
export type LiveIntake = 'taken' | 'ask';
