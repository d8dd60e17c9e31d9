import type { Message } from '@/services/wire/relay-codec';

/** What became of a message. "key": it brought one. "held": it waits for the key of that epoch. */
export type Intake = 'done' | 'key' | { held: number };

/** Reads what a store has of one group. */
export interface GroupReader {
  /** To be called before each page is fetched, since members may have come by then. */
  newPage(): void;
  /** Looks up what all messages of a page need. Never fails. */
  prepare(messages: readonly Message[]): Promise<void>;
  /** Fails when nobody could tell what to do with the message, so that it has to come again. */
  process(message: Message): Promise<Intake>;
  /** Whether messages of one of these epochs needn't wait any longer. */
  revisit(epochs: readonly number[]): Promise<boolean>;
}

/** Whether a live message was taken. "ask": only the store can tell whether it counts. */
export type LiveIntake = 'taken' | 'ask';
