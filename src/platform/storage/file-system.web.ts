import { delMany, entries, get, setMany } from 'idb-keyval';
import { CodedError, logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { nextTurn } from '@/platform/next-turn';
import { createStore } from './create-store.web';
import type * as Phones from './file-system';
import { readBlob } from './read-blob';
import { startTransfer, startUpload } from './transfer';

/**
 * A file or folder. The browser keeps a `Blob`'s bytes outside of the page's memory until they are
 * read.
 */
interface Entry {
  /** `null` for a folder. */
  content: Blob | null;
  createdAt: number;
  modifiedAt: number;
}

/** The folder of files that the user has chosen. They stay on the user's disk and aren't copied. */
const PICKED = '/picked';

const ROOTS = ['/documents', '/cache', PICKED];

/**
 * Large files are read and written in pieces of this size, so that the page isn't blocked for long.
 */
const PIECE_BYTES = 1024 * 1024;

/** Keeps the browser from running a received file as a page or script of the app. */
export const NEUTRAL_TYPE = 'application/octet-stream';

/**
 * All files and folders by path. Callers expect immediate results, but the browser's storage is
 * asynchronous. So each change happens here first and is stored afterwards.
 */
const tree = new Map<string, Entry>();
for (const root of ROOTS) tree.set(root, { content: null, createdAt: 0, modifiedAt: 0 });

const store = createStore('file-system', 'entries');
const inOrder = createQueue();
let freeBytes: number | null = null;

/**
 * Loads the list of all files, which has to finish before the app starts. Never rejects, because
 * the app is also useful without its files.
 */
export async function loadFiles(): Promise<void> {
  try {
    for (const [path, entry] of await entries<string, Entry>(store)) tree.set(path, entry);
    await measureFreeSpace();
  } catch (error) {
    logFailure('[files] 读取浏览器中的文件失败:')(error);
  }
}

/**
 * The file's content for the browser's own functions, for example to show a picture or to download
 * a file.
 */
export function fileBlob(uri: string): Blob {
  const content = contentOf(uri);
  return content.slice(0, content.size, NEUTRAL_TYPE);
}

/** Gives a chosen file an address. The file isn't copied until the user sends it. */
export function addPickedFile(file: File): string {
  const folder = `${PICKED}/${crypto.randomUUID()}`;
  const [createdAt, modifiedAt] = [file.lastModified, file.lastModified];
  tree.set(folder, { content: null, createdAt, modifiedAt });
  tree.set(`${folder}/${file.name}`, { content: file, createdAt, modifiedAt });
  return `file://${folder}/${encodeURIComponent(file.name)}`;
}

export const pickedFolder = `file://${PICKED}/`;

export const fileSystem: Phones.FileSystem = {
  documentFolder: 'file:///documents/',
  cacheFolder: 'file:///cache/',
  emptiesCache: false,

  info(uri) {
    const entry = tree.get(pathOf(uri));
    if (!entry) return null;
    const { content, createdAt, modifiedAt } = entry;
    return { isDirectory: !content, size: content?.size ?? 0, createdAt, modifiedAt };
  },

  list(folder) {
    const path = pathOf(folder);
    if (tree.get(path)?.content !== null) throw missing(folder);
    return [...tree.keys()].filter((key) => parentOf(key) === path).map(nameOf);
  },

  makeFolder(folder) {
    const added: string[] = [];
    for (let path = pathOf(folder); path && !tree.has(path); path = parentOf(path))
      added.unshift(path);
    const now = Date.now();
    for (const path of added) tree.set(path, { content: null, createdAt: now, modifiedAt: now });
    keepBehind(added);
  },

  remove(uri) {
    const paths = within(pathOf(uri));
    for (const path of paths) tree.delete(path);
    keepBehind(paths);
  },

  move(from, to) {
    const [source, target] = [pathOf(from), pathOf(to)];
    const moved = within(source);
    if (moved.length === 0) throw missing(from);
    requireFolder(parentOf(target), to);
    if (source === target) return;

    const places = moved.map((path) => target + path.slice(source.length));
    moved.forEach((path, index) => {
      tree.set(places[index] as string, tree.get(path) as Entry);
      tree.delete(path);
    });
    keepBehind([...moved, ...places]);
  },

  async copy(from, to) {
    const own = from.startsWith('file:');
    const copy = put(to, own ? contentOf(from) : await (await fetch(from)).blob());
    // A chosen file may have been deleted, or be too large to store. The caller has to get this
    // error.
    await keep([pathOf(to)]).catch((error) => {
      const known = asSystemError(from, error);
      if (known === error) return logStoring(error);
      if (tree.get(pathOf(to)) === copy) tree.delete(pathOf(to));
      throw known;
    });
  },

  read: (uri) => readBlob(contentOf(uri)),
  readAsync: (uri) => bytesOf(uri, contentOf(uri)),
  write: (uri, bytes) => replace(uri, new Blob([bytes as BlobPart])),
  writeAsync: async (uri, bytes) => replace(uri, await asBlob(bytes)),

  open(uri, mode) {
    if (mode === 'write') replace(uri, new Blob());
    return createHandle(uri);
  },

  whenKept: () => inOrder(async () => {}),
  freeSpace: () => freeBytes,

  upload: (uri, url, { method, headers, onProgress }) =>
    startUpload(onProgress, async (signal, report) => {
      const { status, response } = await request({
        ...{ method, url, headers, signal, onProgress: report },
        // A slice has no type, so the browser adds no `Content-Type` header.
        body: contentOf(uri).slice(),
      });
      return { status, body: await response.text() };
    }),

  download: (url, uri, { onProgress } = {}) =>
    startTransfer(async (signal) => {
      const { status, response } = await request({ method: 'GET', url, signal, onProgress });
      if (status >= 200 && status < 300) replace(uri, response);
      return { status, body: '' };
    }),
};

/**
 * Converts an address to a path. All spellings of an address, for example with ".." or encoded
 * characters, give the same path.
 */
const pathOf = (uri: string) => decodeURIComponent(new URL(uri).pathname).replace(/\/+$/, '');
const parentOf = (path: string) => path.slice(0, path.lastIndexOf('/'));
const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);

/** The paths of an entry and of everything in it, if it is a folder. */
const within = (path: string) =>
  [...tree.keys()].filter((key) => key === path || key.startsWith(`${path}/`));

const missing = (uri: string) => new CodedError('ENOENT', `There is no ${uri}`);
const diskFull = () => new CodedError('ENOSPC', 'No space left on device');

/** Gives the browser's errors the codes that phones use. */
function asSystemError(uri: string, error: unknown): unknown {
  const { name } = Object(error);
  if (name === 'QuotaExceededError') return diskFull();
  // The user has changed or deleted the chosen file since choosing it.
  return name === 'NotReadableError' || name === 'NotFoundError' ? missing(uri) : error;
}

/** The file's content. Once a new file is stored, this is another object, which needs no memory. */
export function contentOf(uri: string): Blob {
  const content = tree.get(pathOf(uri))?.content;
  if (!content) throw missing(uri);
  return content;
}

async function bytesOf(uri: string, content: Blob): Promise<Uint8Array> {
  const bytes = new Uint8Array(content.size);
  try {
    for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
      const piece = await content.slice(start, start + PIECE_BYTES).arrayBuffer();
      bytes.set(new Uint8Array(piece), start);
    }
    return bytes;
  } catch (error) {
    throw asSystemError(uri, error);
  }
}

async function asBlob(bytes: Uint8Array): Promise<Blob> {
  const pieces: Blob[] = [];
  for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
    pieces.push(new Blob([bytes.subarray(start, start + PIECE_BYTES) as BlobPart]));
    await nextTurn();
  }
  return new Blob(pieces);
}

function requireFolder(path: string, uri: string): void {
  if (tree.get(path)?.content !== null) throw missing(uri);
}

function replace(uri: string, content: Blob): void {
  put(uri, content);
  keepBehind([pathOf(uri)]);
}

/** Adds a file in memory, but not to the browser's storage. The caller has to do that. */
function put(uri: string, content: Blob): Entry {
  const path = pathOf(uri);
  requireFolder(parentOf(path), uri);
  const old = tree.get(path);
  if (freeBytes !== null && content.size - (old?.content?.size ?? 0) > freeBytes) throw diskFull();

  const now = Date.now();
  const entry = { content, createdAt: old?.createdAt ?? now, modifiedAt: now };
  tree.set(path, entry);
  return entry;
}

/**
 * Makes the browser's storage match the memory at these paths: writes what exists, and deletes what
 * is gone.
 */
function keep(paths: string[]): Promise<void> {
  const kept = paths.filter((path) => !path.startsWith(PICKED));
  return inOrder(async () => {
    const present = kept.flatMap((path): [string, Entry][] => {
      const entry = tree.get(path);
      return entry ? [[path, entry]] : [];
    });
    try {
      await delMany(
        kept.filter((path) => !tree.has(path)),
        store,
      );
      await setMany(present, store);
      for (const [path, entry] of present) await letGoOfBytes(path, entry);
    } finally {
      await measureFreeSpace();
    }
  });
}

const keepBehind = (paths: string[]): void => void keep(paths).catch(logStoring);

/**
 * A file that can't be stored still exists until the page is closed, so the failure is only logged.
 */
const logStoring = logFailure('[files] 写入浏览器存储失败:');

/** Replaces a written file's content in memory by the stored one, which frees the memory. */
async function letGoOfBytes(path: string, entry: Entry): Promise<void> {
  const kept = entry.content && (await get<Entry>(path, store));
  if (kept && tree.get(path) === entry) tree.set(path, kept);
}

async function measureFreeSpace(): Promise<void> {
  const { quota, usage } = (await navigator.storage?.estimate?.()) ?? {};
  freeBytes = quota === undefined || usage === undefined ? null : quota - usage;
}

function createHandle(uri: string): Phones.FileHandle {
  let changed = false;
  contentOf(uri);

  function insert(bytes: Blob, offset: number): number {
    const content = contentOf(uri);
    const end = offset + bytes.size;
    const gap = new Uint8Array(Math.max(offset - content.size, 0));
    put(uri, new Blob([content.slice(0, offset), gap, bytes, content.slice(end)]));
    changed = true;
    return end;
  }

  return {
    offset: 0,
    get size() {
      return contentOf(uri).size;
    },
    read(length) {
      const bytes = readBlob(contentOf(uri).slice(this.offset, this.offset + length));
      this.offset += bytes.length;
      return bytes;
    },
    async readAsync(length) {
      const start = this.offset;
      const bytes = await bytesOf(uri, contentOf(uri).slice(start, start + length));
      this.offset = start + bytes.length;
      return bytes;
    },
    write(bytes) {
      this.offset = insert(new Blob([bytes as BlobPart]), this.offset);
    },
    async writeAsync(bytes) {
      this.offset = insert(await asBlob(bytes), this.offset);
    },
    close() {
      if (changed) keepBehind([pathOf(uri)]);
      changed = false;
    },
  };
}

interface Request {
  method: string;
  url: string;
  signal: AbortSignal;
  headers?: Record<string, string>;
  body?: Blob;
  onProgress?: (done: number, total: number) => void;
}

/** Sends a request. `fetch` isn't used, because it doesn't report the progress of an upload. */
function request({ method, url, signal, headers = {}, body, onProgress }: Request) {
  return new Promise<{ status: number; response: Blob }>((resolve, reject) => {
    const exchange = new XMLHttpRequest();
    exchange.open(method, url);
    exchange.responseType = 'blob';
    for (const [name, value] of Object.entries(headers)) exchange.setRequestHeader(name, value);
    (body ? exchange.upload : exchange).onprogress = ({ loaded, total }) =>
      onProgress?.(loaded, total);
    exchange.onload = () => resolve(exchange);
    exchange.onerror = () => reject(new CodedError('ERR_NETWORK', 'No answer from the server'));
    // Rejects here and not in `exchange.onabort`, which isn't called if the last `progress` handler
    // aborts the request.
    signal.addEventListener('abort', () => {
      reject(signal.reason);
      exchange.abort();
    });
    exchange.send(body);
  });
}
