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

/** An archive of the largest size could otherwise name millions, and exhaust the phone. */
const MAX_ENTRIES = 100_000;

/** The extra field of entries that are locked with a certificate, or by a method of one maker. */
const STRONG_ENCRYPTION = 0x17;

/** So many entries are listed before others may have the thread. */
const ENTRIES_AT_ONCE = 200;

/** The library tells its failures only by their texts. */
const CODES: Record<string, string> = {
  'Compression method not supported': 'ERR_CORRUPT_ARCHIVE',
  'Local file header not found': 'ERR_CORRUPT_ARCHIVE',
  'File contains encrypted entry': 'ERR_PASSWORD_REQUIRED',
  'Invalid password': 'ERR_WRONG_PASSWORD',
  'Encryption method not supported': 'ERR_UNSUPPORTED_ENCRYPTION',
};

// Small pieces, as phones unpack on the thread that also draws.
configure({ useWebWorkers: false, chunkSize: 64 * 1024 });

class ArchiveReader extends Reader<FileHandle> {
  constructor(private readonly file: FileHandle) {
    super(file);
    this.size = file.size;
  }

  override async readUint8Array(offset: number, length: number): Promise<Uint8Array> {
    await nextTurn();
    // An archive may state any size. The library would go on reading behind the end, for years, and
    // phones make room for as much as they are asked for.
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
      // A quick test would take one wrong password in 256 for the right one; so would an empty entry.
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

/** Of two with the same path the first counts, as in the list. */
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

/** One after the other, as all that the library knows of them would fill a phone's memory. */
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
  // The library stops when more comes out than an entry states, but for one that states nothing.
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
    // What a wrong password lets through is no sound data.
    if (isLocked && !isCoded(error) && !(messageOf(error) in CODES))
      throw new CodedError('ERR_WRONG_PASSWORD');
    throw error;
  }
}

/** Of the file system, or given here. Those of Node's and the browser's inflating begin with "Z_". */
const isCoded = (error: unknown) => {
  const { code } = Object(error) as { code?: unknown };
  return typeof code === 'string' && !code.startsWith('Z_');
};

const codedFailure = (error: unknown) =>
  isCoded(error)
    ? error
    : new CodedError(CODES[messageOf(error)] ?? 'ERR_CORRUPT_ARCHIVE', messageOf(error));

const utf8 = new TextDecoder('utf-8', { fatal: true });

/** Names without a mark are in any writing; in China mostly in GBK. The library knows the Western one. */
function decodeText(bytes: Uint8Array): string | undefined {
  try {
    return utf8.decode(bytes);
  } catch {
    return isPaired(bytes) ? decodeGbk(bytes) : undefined;
  }
}
