import { fileSystem } from './file-system';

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
  /** Of the channel "key" alone. `null` when there is nothing to send. */
  buildUploadBundle(request: LogBundleRequest): Promise<LogBundle | null>;
  discardUploadBundle(path: string): Promise<void>;
  /** Leaves no line, nor any file made of them. */
  clear(): void;
}

/** Each writing replaces the newest file, so that one has to stay small. */
const FILE_MAX = 32 * 1024;
/** Of each channel: 2 MB. */
const FILES_MAX = 64;

const logFolder = () => `${fileSystem.documentFolder}app-log/`;
const exportFolder = () => `${fileSystem.cacheFolder}app-log/`;
const uploadFolder = () => `${fileSystem.cacheFolder}log-upload/`;

function createFileLog(): NativeLog {
  let folder = '';
  let lastTime = 0;
  let newest: Partial<Record<LogChannel, { uri: string; text: string }>> = {};

  /** Their names tell their age. */
  const files = (channel: LogChannel) =>
    fileSystem
      .list(folder)
      .filter((name) => name.startsWith(channel))
      .sort()
      .map((name) => folder + name);

  const newFile = (channel: LogChannel) => {
    lastTime = Math.max(Date.now(), lastTime + 1);
    return { uri: `${folder}${channel}-${lastTime}.jsonl`, text: '' };
  };

  const linesOf = (channel: LogChannel) =>
    files(channel).flatMap((uri) =>
      new TextDecoder().decode(fileSystem.read(uri)).trimEnd().split('\n').map(parsed),
    );

  return {
    open(profile) {
      folder = `${logFolder()}${profile}/`;
      fileSystem.makeFolder(folder);
      return folder;
    },

    write(channel, text) {
      const last = newest[channel];
      const file = last && last.text.length < FILE_MAX ? last : newFile(channel);
      const whole = file.text + text;
      fileSystem.write(file.uri, new TextEncoder().encode(whole));
      newest[channel] = { uri: file.uri, text: whole };
      if (file !== last) files(channel).slice(0, -FILES_MAX).forEach(fileSystem.remove);
    },

    async exportBundle(status) {
      const exports = exportFolder();
      fileSystem.remove(exports);
      fileSystem.makeFolder(exports);
      const uri = `${exports}log-${Date.now()}.json`;
      const bundle = { status, key: linesOf('key'), detail: linesOf('detail') };
      fileSystem.write(uri, new TextEncoder().encode(JSON.stringify(bundle, null, 1)));
      return uri;
    },

    async buildUploadBundle(request) {
      // Loaded when it is first used, for the log itself is there before anything else.
      const { packLog } = await import('./log-bundle');
      const uris = files('key');
      const isFull = uris.length === FILES_MAX;
      return packLog({ uris, isFull, folder: uploadFolder() }, request);
    },

    discardUploadBundle: async (path) => fileSystem.remove(path),

    clear() {
      newest = {};
      [logFolder(), exportFolder(), uploadFolder()].forEach(fileSystem.remove);
      fileSystem.makeFolder(folder);
    },
  };
}

/** The app may have ended in the middle of a line. */
function parsed(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return line;
  }
}

/** `null` where nothing can keep a log. */
export const nativeLog: NativeLog | null = createFileLog();
