/**
 * The messages between a test and a headless phone: a process that runs the app without its
 * screens.
 */

export interface Call {
  id: number;
  /** What the phone should do: the name of a function in `commands`. */
  name: string;
  args: unknown[];
}

export type Answer =
  | { id: number; result: unknown }
  | {
      id: number;
      error: Pick<Error, 'name' | 'message' | 'stack'> & { code?: string | undefined };
    };

/** An event that a phone reports without being asked. */
export interface PhoneEvent {
  /** The text of a notice that the app would show over any screen. */
  notice: string;
}

export type Message = Answer | { event: PhoneEvent } | { commands: string[] };
