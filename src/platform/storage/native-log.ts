import { fileSystem } from './file-system';

export type LogChannel = 'key' | 'detail';

export interface LogBundleRequest {
  /** The time of the last log line that was already uploaded, in milliseconds. */
  sinceT: number;
  /** Whether to return `null` if all new lines are about the log itself. */
  onlyIfEvent: boolean;
  manifest: Record<string, string | number | null>;
}

export interface LogBundle {
  /** The file with the log lines, packed with gzip. */
  path: string;
  size: number;
  sha256: string;
  lines: number;
  errors: number;
  crashes: number;
  truncated: boolean;
  /** The time of the last log line in the file, in milliseconds. */
  lastT: number;
}

export interface NativeLog {
  /** Opens the app's diagnostic log. Returns the folder of its files, which `logStatus` reports. */
  open(profile: 'test' | 'prod'): unknown;
  /** The text consists of whole lines with one JSON object each. */
  write(channel: LogChannel, text: string): void;
  /**
   * Writes the whole log into a JSON file, with `status`, which describes the state of the log
   * itself. Resolves to the file's path.
   */
  exportBundle(status: object): Promise<string>;
  /**
   * Packs the important lines, those of the channel "key", for an upload. `null` if there is
   * nothing to send.
   */
  buildUploadBundle(request: LogBundleRequest): Promise<LogBundle | null>;
  discardUploadBundle(path: string): Promise<void>;
  /** Deletes all log lines and all files that were made from them. */
  clear(): void;
}

/** The length of a log file. Each write replaces the whole newest file, so it has to stay small. */
const FILE_MAX = 32 * 1024;
/** How many files are kept for the channel "key", and how many for "detail": 2 MB each. */
const FILES_MAX = 64;

const logFolder = () => `${fileSystem.documentFolder}app-log/`;
const exportFolder = () => `${fileSystem.cacheFolder}app-log/`;
const uploadFolder = () => `${fileSystem.cacheFolder}log-upload/`;

function createFileLog(): NativeLog {
  let folder = '';
  let lastTime = 0;
  let newest: Partial<Record<LogChannel, { uri: string; text: string }>> = {};

  /**
   * The log files for important lines ("key") or for details, oldest first. Their names contain the
   * time of creation, so sorting by name is enough.
   */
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
      // Loaded only when needed, because the log starts before everything else.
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

/** The last line may be incomplete if the app ended while writing it. */
function parsed(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return line;
  }
}

export const nativeLog: NativeLog | null = createFileLog();
