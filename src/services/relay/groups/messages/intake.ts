import type { Message } from '@/services/wire/relay-codec';

/**
 * What became of a message. "key": it brought a key. "held": it waits for the key of that epoch.
 */
export type Intake = 'done' | 'key' | { held: number };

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
  /** Whether messages of one of these epochs no longer have to wait. */
  revisit(epochs: readonly number[]): Promise<boolean>;
}

/** What became of a live message. "ask": only the store can tell whether it counts. */
export type LiveIntake = 'taken' | 'ask';
