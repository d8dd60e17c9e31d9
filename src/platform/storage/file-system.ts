import { Directory, File, FileMode, Paths } from 'expo-file-system';
import { CodedError } from '@/lib/errors';
import { startTransfer, startUpload } from './transfer';

export interface FileInfo {
  isDirectory: boolean;
  /** In bytes. 0 for a folder. */
  size: number;
  /** In milliseconds since 1970. */
  createdAt: number;
  modifiedAt: number;
}

export interface FileHandle {
  readonly size: number;
  /** The position at which the next reading or writing begins. */
  offset: number;
  /** Returns fewer bytes only at the end of the file. */
  read(length: number): Uint8Array;
  /** Like `read`, but without blocking the page in the browser. Use it for large pieces. */
  readAsync(length: number): Promise<Uint8Array>;
  write(bytes: Uint8Array): void;
  writeAsync(bytes: Uint8Array): Promise<void>;
  close(): void;
}

export interface TransferOptions {
  /** `total` is 0 while it is unknown. */
  onProgress?: (done: number, total: number) => void;
  /** Keeps an iPhone from continuing the transfer while the app is suspended. */
  foreground?: boolean;
}

export interface Transfer {
  /**
   * Resolves with any HTTP status. Only a successful download has then written its file. `null`
   * after `cancel`. Rejects with "ERR_NETWORK" or "ERR_TIMEOUT" if there was no answer.
   */
  response: Promise<{ status: number; body: string } | null>;
  /** Stops the transfer. Resolves when it no longer writes to its file. */
  cancel(): Promise<void>;
}

/**
 * Files are named by `file:` addresses with encoded segments. Those of folders end in "/". Errors
 * have the code "ENOENT" if a file is missing, and "ENOSPC" if the disk is full.
 */
export interface FileSystem {
  /** These files stay as long as the app is installed. */
  readonly documentFolder: string;
  /** The system may delete these files. */
  readonly cacheFolder: string;
  /** Whether the system deletes files of the cache folder when space runs out. */
  readonly emptiesCache: boolean;
  info(uri: string): FileInfo | null;
  /** The names of the files and folders in a folder, without the folder's own address. */
  list(folder: string): string[];
  /** Also creates missing parent folders. Does nothing if the folder exists. */
  makeFolder(folder: string): void;
  /** Removes a file, or a folder with its content. Does nothing if there is none. */
  remove(uri: string): void;
  /** Overwrites an existing file at the new address. */
  move(from: string, to: string): void;
  /** Also copies from the addresses that `mediaFileUri` returns for photos and videos. */
  copy(from: string, to: string): Promise<void>;
  read(uri: string): Uint8Array;
  /** Like `read`, but without blocking the page in the browser. Use it for large files. */
  readAsync(uri: string): Promise<Uint8Array>;
  write(uri: string, bytes: Uint8Array): void;
  writeAsync(uri: string, bytes: Uint8Array): Promise<void>;
  /** "write" creates the file or empties it. */
  open(uri: string, mode: 'read' | 'write'): FileHandle;
  /** Resolves when all earlier changes will outlive the app. In browsers that takes a moment. */
  whenKept(): Promise<void>;
  /** In bytes. `null` if the system doesn't tell. */
  freeSpace(): number | null;
  /** Uploads the file as the body of the request. */
  upload(
    uri: string,
    url: string,
    options: TransferOptions & { method: 'PUT' | 'POST'; headers?: Record<string, string> },
  ): Transfer;
  download(url: string, uri: string, options?: TransferOptions): Transfer;
}

/** If writing fails, the disk counts as full unless this much space would have been left. */
const FULL_DISK_BYTES = 1_000_000;

export const fileSystem: FileSystem = {
  documentFolder: asFolder(Paths.document.uri),
  cacheFolder: asFolder(Paths.cache.uri),
  emptiesCache: true,

  info(uri) {
    const entry = entryAt(uri);
    if (!entry) return null;
    if (entry instanceof Directory) return folderInfo(entry);
    const { size, creationTime, modificationTime } = entry.info();
    return {
      isDirectory: false,
      size: size ?? 0,
      createdAt: creationTime ?? 0,
      modifiedAt: modificationTime ?? 0,
    };
  },

  list: (folder) => reading(folder, () => new Directory(folder).list().map(({ name }) => name)),

  makeFolder: (folder) =>
    writing(0, () => new Directory(folder).create({ intermediates: true, idempotent: true })),

  remove: (uri) => entryAt(uri)?.delete(),

  move: (from, to) =>
    reading(from, () => {
      const entry = entryAt(from) ?? new File(from);
      const target = entry instanceof Directory ? new Directory(to) : new File(to);
      writing(0, () => entry.moveSync(target, { overwrite: true }));
    }),

  copy: (from, to) =>
    new File(from)
      .copy(new File(to), { overwrite: true })
      .catch((error) => failReading(from, error)),

  read: (uri) => reading(uri, () => new File(uri).bytesSync()),
  readAsync: (uri) => new File(uri).bytes().catch((error) => failReading(uri, error)),
  write: (uri, bytes) =>
    writing(bytes.length, () => {
      const file = new File(uri);
      file.write(bytes);
      if (file.size === bytes.length) return;
      // If the disk is full, Android writes only as much as fits, and reports no error.
      file.delete();
      throw diskFull();
    }),
  writeAsync: async (uri, bytes) => fileSystem.write(uri, bytes),

  open(uri, mode) {
    const file = new File(uri);
    if (mode === 'read') return toHandle(reading(uri, () => file.open(FileMode.ReadOnly)));
    return toHandle(
      writing(0, () => {
        file.create({ overwrite: true });
        return file.open(FileMode.ReadWrite);
      }),
    );
  },

  whenKept: async () => {},
  freeSpace: () => Paths.availableDiskSpace,

  upload: (uri, url, { method, headers, foreground, onProgress }) =>
    startUpload(onProgress, (signal, report) =>
      new File(uri)
        .createUploadTask(url, {
          httpMethod: method,
          headers,
          signal,
          sessionType: foreground ? 'foreground' : 'background',
          onProgress: ({ bytesSent, totalBytes }) => report(bytesSent, totalOf(totalBytes)),
        })
        .uploadAsync()
        .catch((error) => failReading(uri, error)),
    ),

  download: (url, uri, { foreground, onProgress } = {}) =>
    startTransfer(async (signal) => {
      const task = File.createDownloadTask(url, new File(uri), {
        signal,
        sessionType: foreground ? 'foreground' : 'background',
        onProgress: ({ bytesWritten, totalBytes }) =>
          onProgress?.(bytesWritten, totalOf(totalBytes)),
      });
      try {
        await Promise.race([task.downloadAsync(), whenStopped(signal)]);
        return { status: 200, body: '' };
      } catch (error) {
        fileSystem.remove(uri);
        // A download throws for answers such as 404, and names the status only in the error's
        // message.
        const status = /HTTP (\d{3})/.exec(String(error))?.[1];
        if (status) return { status: Number(status), body: '' };
        return failWriting(0, error);
      }
    }),
};

function asFolder(uri: string): string {
  return uri.endsWith('/') ? uri : `${uri}/`;
}

/**
 * Finds a file or folder. `Paths.info` isn't used, because before iOS 17 it finds no file whose
 * name has a space or Chinese characters.
 */
function entryAt(uri: string): File | Directory | null {
  // Photos on an iPhone have "ph://" addresses, for which `File` throws.
  if (!/^(file:|content:|\/)/.test(uri)) return null;
  const file = new File(uri);
  if (file.exists) return file;
  const folder = new Directory(uri);
  return folder.exists ? folder : null;
}

/**
 * The times are read only when they are used, because phones then also add up the sizes of all files
 * in the folder and below it. For the cache folder that can take a second.
 */
const folderInfo = (folder: Directory): FileInfo => ({
  isDirectory: true,
  size: 0,
  get createdAt() {
    return folder.info().creationTime ?? 0;
  },
  get modifiedAt() {
    return folder.info().modificationTime ?? 0;
  },
});

const totalOf = (bytes: number) => Math.max(bytes, 0);

function toHandle(handle: ReturnType<File['open']>): FileHandle {
  return {
    get size() {
      return handle.size ?? 0;
    },
    get offset() {
      return handle.offset ?? 0;
    },
    set offset(offset) {
      handle.offset = offset;
    },
    read: (length) => handle.readBytes(length),
    readAsync: async (length) => handle.readBytes(length),
    write: (bytes) => writing(bytes.length, () => handle.writeBytes(bytes)),
    writeAsync: async (bytes) => writing(bytes.length, () => handle.writeBytes(bytes)),
    close: () => handle.close(),
  };
}

/**
 * Rejects a moment after the signal aborts. On Android, a download that is stopped between two
 * pieces never settles by itself, but writes nothing more.
 */
function whenStopped(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) => {
    signal.addEventListener('abort', () => setTimeout(() => reject(signal.reason), 500));
  });
}

function reading<T>(uri: string, task: () => T): T {
  try {
    return task();
  } catch (error) {
    return failReading(uri, error);
  }
}

function writing<T>(bytes: number, task: () => T): T {
  try {
    return task();
  } catch (error) {
    return failWriting(bytes, error);
  }
}

// The next two functions throw an error with the code "ENOENT" or "ENOSPC" if that is the cause.
// The package's own errors have other codes, and their messages are in the phone's language.

function failReading(uri: string, error: unknown): never {
  if (uri.startsWith('file:') && !entryAt(uri))
    throw new CodedError('ENOENT', `There is no ${uri}`);
  return failWriting(0, error);
}

function failWriting(bytes: number, error: unknown): never {
  if (Paths.availableDiskSpace < bytes + FULL_DISK_BYTES) throw diskFull();
  throw error;
}

const diskFull = () => new CodedError('ENOSPC', 'No space left on device');
