/** What passes between a test and a headless phone. */

export interface Call {
  id: number;
  /** Of a command. */
  name: string;
  args: unknown[];
}

export type Answer =
  | { id: number; result: unknown }
  | {
      id: number;
      error: Pick<Error, 'name' | 'message' | 'stack'> & { code?: string | undefined };
    };

/** What a phone tells by itself. */
export interface PhoneEvent {
  /** The app shows it over whatever is on the screen. */
  notice: string;
}

export type Message = Answer | { event: PhoneEvent } | { commands: string[] };
