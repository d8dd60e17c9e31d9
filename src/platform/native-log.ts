export type LogChannel = 'key' | 'detail';

export interface LogBundleRequest {
  /** Milliseconds: the last line that was already sent. */
  sinceT: number;
  /** No bundle for lines that aren't worth sending. */
  onlyIfEvent: boolean;
  manifest: Record<string, string | number | null>;
}

export interface LogBundle {
  /** A file, packed with gzip. */
  path: string;
  size: number;
  sha256: string;
  lines: number;
  errors: number;
  crashes: number;
  truncated: boolean;
  /** Milliseconds: its last line. */
  lastT: number;
}

export interface NativeLog {
  /** Gives what the log's status shows as `opened`. */
  open(profile: 'test' | 'prod'): unknown;
  /** Whole lines, one JSON object each. */
  write(channel: LogChannel, text: string): void;
  /** Gives the path of a JSON file that also holds the status. */
  exportBundle(status: object): Promise<string>;
  /** `null` when there is nothing to send. */
  buildUploadBundle(request: LogBundleRequest): Promise<LogBundle | null>;
  discardUploadBundle(path: string): Promise<void>;
}

/** `null` where it is missing, as it still is everywhere. The app then keeps no log. */
export const nativeLog = null as NativeLog | null;
