import {
  configure,
  type Entry,
  type EntryGetDataOptions,
  Reader,
  ZipReader,
} from '@zip.js/zip.js/lib/zip-no-worker-inflate.js';
import { CodedError, messageOf } from '@/lib/errors';
import { isPaired } from '@/lib/paired-bytes';
import { nextTurn } from '@/platform/next-turn';
import { type FileHandle, fileSystem } from './file-system';
import { decodeGbk } from './gbk';
import type { ZipEntry, ZipModule } from './zip';

/**
 * Limits the number of entries. A large archive could list millions and exhaust the phone's memory.
 */
const MAX_ENTRIES = 100_000;

/** The id of an extra field that marks encryption by certificate or by a proprietary method. */
const STRONG_ENCRYPTION = 0x17;

/** After this many entries, other work gets the thread. */
const ENTRIES_AT_ONCE = 200;

/** Error codes by the library's messages, as its errors have no codes. */
const CODES: Record<string, string> = {
  'Compression method not supported': 'ERR_CORRUPT_ARCHIVE',
  'Local file header not found': 'ERR_CORRUPT_ARCHIVE',
  'File contains encrypted entry': 'ERR_PASSWORD_REQUIRED',
  'Invalid password': 'ERR_WRONG_PASSWORD',
  'Encryption method not supported': 'ERR_UNSUPPORTED_ENCRYPTION',
};

// The pieces are small because phones unpack them on the thread that runs the rest of the app.
configure({ useWebWorkers: false, chunkSize: 64 * 1024 });

class ArchiveReader extends Reader<FileHandle> {
  constructor(private readonly file: FileHandle) {
    super(file);
    this.size = file.size;
  }

  override async readUint8Array(offset: number, length: number): Promise<Uint8Array> {
    await nextTurn();
    // An archive can claim any size. Without this limit the library would read on beyond the file's
    // end for years, and phones would reserve the claimed memory.
    const left = this.size - offset;
    if (left <= 0) throw new CodedError('ERR_CORRUPT_ARCHIVE', 'The archive ends too early');
    this.file.offset = offset;
    return this.file.readAsync(Math.min(length, left));
  }
}

let running: AbortController | undefined;

export const zipArchives: ZipModule = {
  listContents: (archive) =>
    reading(archive, async (entries) => {
      const list: ZipEntry[] = [];
      for await (const { filename, uncompressedSize, directory, encrypted } of entries) {
        list.push({
          ...{ path: filename, size: uncompressedSize },
          ...{ isDirectory: directory, isEncrypted: encrypted },
        });
      }
      return list;
    }),

  verifyPasswordLimited: (archive, password, maxBytes) =>
    reading(archive, async (entries, signal) => {
      // The password is checked by unpacking the smallest entry. The quick check of the older
      // encryption accepts one in 256 wrong passwords, and an empty entry proves as little.
      let smallest: Entry | undefined;
      for await (const entry of entries) {
        if (!entry.encrypted || entry.directory) continue;
        if (!smallest || weightOf(entry) < weightOf(smallest)) smallest = entry;
      }
      if (smallest) await unpack(smallest, maxBytes, () => {}, { password, signal });
      return true as const;
    }),

  unzipLimited: (archive, folder, path, maxBytes, password) =>
    reading(archive, async (entries, signal) => {
      const segments = path.split('/');
      const entry = await entryAt(entries, path);
      if (!entry || segments.some((name) => ['', '.', '..'].includes(name)))
        throw new CodedError('ERR_CORRUPT_ARCHIVE', 'There is no such entry');
      const target = segments.map(encodeURIComponent);
      fileSystem.makeFolder(`${folder}${target.slice(0, -1).join('/')}`);
      const file = fileSystem.open(folder + target.join('/'), 'write');
      try {
        await unpack(entry, maxBytes, (bytes) => file.writeAsync(bytes), { password, signal });
      } finally {
        file.close();
      }
    }),

  async cancel() {
    running?.abort();
  },
};

/**
 * If two entries have the same path, the first one is used, as in the list of entries that users
 * see.
 */
async function entryAt(entries: AsyncIterable<Entry>, path: string): Promise<Entry | undefined> {
  for await (const entry of entries) if (entry.filename === path) return entry;
}

const weightOf = ({ uncompressedSize }: Entry) => uncompressedSize || Infinity;

async function reading<T>(
  archive: string,
  task: (entries: AsyncIterable<Entry>, signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const controller = new AbortController();
  const { signal } = controller;
  running = controller;
  const file = fileSystem.open(archive, 'read');
  try {
    return await task(entriesIn(file, signal), signal);
  } catch (error) {
    throw signal.aborted ? new CodedError('ERR_CANCELLED') : codedFailure(error);
  } finally {
    if (running === controller) running = undefined;
    file.close();
  }
}

/**
 * Yields an archive's entries one by one, because the zip library's objects for all of them would
 * fill a phone's memory.
 */
async function* entriesIn(file: FileHandle, signal: AbortSignal): AsyncGenerator<Entry> {
  const reader = new ZipReader(new ArchiveReader(file), { decodeText });
  let count = 0;
  for await (const entry of reader.getEntriesGenerator()) {
    count += 1;
    if (count > MAX_ENTRIES) throw new CodedError('ERR_CORRUPT_ARCHIVE', 'Too many entries');
    if (count % ENTRIES_AT_ONCE === 0) await nextTurn();
    if (signal.aborted) throw new CodedError('ERR_CANCELLED');
    yield entry;
  }
}

async function unpack(
  entry: Entry,
  maxBytes: number,
  write: (bytes: Uint8Array) => void | Promise<void>,
  options: EntryGetDataOptions,
): Promise<void> {
  if (entry.uncompressedSize > maxBytes)
    throw new CodedError('ERR_SIZE_LIMIT', 'The entry is too large');
  if (entry.encrypted && entry.extraField?.has(STRONG_ENCRYPTION))
    throw new CodedError('ERR_UNSUPPORTED_ENCRYPTION');
  // The library stops an entry that unpacks to more than its stated size, except if the stated size
  // is 0.
  const isEmpty = entry.uncompressedSize === 0;
  if (isEmpty && !entry.encrypted) return;
  const output = new WritableStream({ write });
  try {
    await entry.getData?.(output, {
      ...options,
      ...{ checkSignature: true, checkPasswordOnly: isEmpty },
    });
  } catch (error) {
    const isLocked = entry.encrypted && entry.zipCrypto;
    // A wrong password can pass the quick check. Then the data looks damaged.
    if (isLocked && !isCoded(error) && !(messageOf(error) in CODES))
      throw new CodedError('ERR_WRONG_PASSWORD');
    throw error;
  }
}

/**
 * Whether the error has a code of the file system or of this module. Codes that begin with "Z_"
 * don't count: they come from Node's decompression.
 */
const isCoded = (error: unknown) => {
  const { code } = Object(error) as { code?: unknown };
  return typeof code === 'string' && !code.startsWith('Z_');
};

const codedFailure = (error: unknown) =>
  isCoded(error)
    ? error
    : new CodedError(CODES[messageOf(error)] ?? 'ERR_CORRUPT_ARCHIVE', messageOf(error));

const utf8 = new TextDecoder('utf-8', { fatal: true });

/**
 * Guesses the encoding of a file name that isn't marked as UTF-8. In China it is mostly GBK. If
 * this returns `undefined`, the library assumes the Western one.
 */
function decodeText(bytes: Uint8Array): string | undefined {
  try {
    return utf8.decode(bytes);
  } catch {
    return isPaired(bytes) ? decodeGbk(bytes) : undefined;
  }
}
