import { createStore, delMany, entries, get, setMany } from 'idb-keyval';
import { CodedError, logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type * as Phones from './file-system';
import { readBlob } from './read-blob';
import { startTransfer } from './transfer';

/** The browser keeps the bytes of a `Blob` elsewhere until somebody reads them. */
interface Entry {
  /** `null`: a folder. */
  content: Blob | null;
  createdAt: number;
  modifiedAt: number;
}

const ROOTS = ['/documents', '/cache'];

/**
 * All entries by their path. The file system answers at once, the browser's storage doesn't: so
 * everything happens here first, and is stored behind.
 */
const tree = new Map<string, Entry>();
for (const root of ROOTS) tree.set(root, { content: null, createdAt: 0, modifiedAt: 0 });

const store = createStore('file-system', 'entries');
const inOrder = createQueue();
let freeBytes: number | null = null;

/** To be awaited before the app starts. Never fails: the app is of use without its files too. */
export async function loadFiles(): Promise<void> {
  try {
    for (const [path, entry] of await entries<string, Entry>(store)) tree.set(path, entry);
    await measureFreeSpace();
  } catch (error) {
    logFailure('[files] 读取浏览器中的文件失败:')(error);
  }
}

/** For what the browser itself draws or plays. */
export function fileBlob(uri: string): Blob {
  const content = tree.get(pathOf(uri))?.content;
  if (!content) throw missing(uri);
  return content;
}

export const fileSystem: Phones.FileSystem = {
  documentFolder: 'file:///documents/',
  cacheFolder: 'file:///cache/',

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
    keep(added);
  },

  remove(uri) {
    const paths = within(pathOf(uri));
    for (const path of paths) tree.delete(path);
    keep(paths);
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
    keep([...moved, ...places]);
  },

  async copy(from, to) {
    const own = from.startsWith('file:');
    put(to, own ? fileBlob(from) : await (await fetch(from)).blob());
  },

  read: (uri) => readBlob(fileBlob(uri)),
  write: (uri, bytes) => put(uri, new Blob([new Uint8Array(bytes)])),

  open(uri, mode) {
    if (mode === 'write') put(uri, new Blob());
    return createHandle(uri);
  },

  freeSpace: () => freeBytes,

  upload: (uri, url, { method, headers, onProgress }) =>
    startTransfer(async (signal) => {
      const { status, response } = await request({
        ...{ method, url, headers, signal, onProgress },
        body: fileBlob(uri),
      });
      return { status, body: await response.text() };
    }),

  download: (url, uri, { onProgress } = {}) =>
    startTransfer(async (signal) => {
      const { status, response } = await request({ method: 'GET', url, signal, onProgress });
      if (status >= 200 && status < 300) put(uri, response);
      return { status, body: '' };
    }),
};

/** Also for a path like "/documents/../x" and other ways to write the same. */
const pathOf = (uri: string) => decodeURIComponent(new URL(uri).pathname).replace(/\/+$/, '');
const parentOf = (path: string) => path.slice(0, path.lastIndexOf('/'));
const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);

/** The entry itself and all it holds. */
const within = (path: string) =>
  [...tree.keys()].filter((key) => key === path || key.startsWith(`${path}/`));

const missing = (uri: string) => new CodedError('ENOENT', `There is no ${uri}`);

function requireFolder(path: string, uri: string): void {
  if (tree.get(path)?.content !== null) throw missing(uri);
}

function put(uri: string, content: Blob, stored = true): void {
  const path = pathOf(uri);
  requireFolder(parentOf(path), uri);
  const old = tree.get(path);
  if (freeBytes !== null && content.size - (old?.content?.size ?? 0) > freeBytes)
    throw new CodedError('ENOSPC', 'No space left on device');

  const now = Date.now();
  tree.set(path, { content, createdAt: old?.createdAt ?? now, modifiedAt: now });
  if (stored) keep([path]);
}

/** Stores what the tree now holds at these paths, in one step. */
function keep(paths: string[]): void {
  inOrder(async () => {
    const present = paths.flatMap((path): [string, Entry][] => {
      const entry = tree.get(path);
      return entry ? [[path, entry]] : [];
    });
    await delMany(
      paths.filter((path) => !tree.has(path)),
      store,
    );
    await setMany(present, store);
    for (const [path, entry] of present) await letGoOfBytes(path, entry);
    await measureFreeSpace();
  }).catch(logFailure('[files] 写入浏览器存储失败:'));
}

/** What was just written lies in memory; the stored file can take its place. */
async function letGoOfBytes(path: string, entry: Entry): Promise<void> {
  const kept = entry.content && (await get<Entry>(path, store));
  if (kept && tree.get(path) === entry) tree.set(path, kept);
}

async function measureFreeSpace(): Promise<void> {
  const { quota, usage } = (await navigator.storage?.estimate()) ?? {};
  freeBytes = quota === undefined || usage === undefined ? null : quota - usage;
}

function createHandle(uri: string): Phones.FileHandle {
  let changed = false;
  fileBlob(uri);

  return {
    offset: 0,
    get size() {
      return fileBlob(uri).size;
    },
    read(length) {
      const bytes = readBlob(fileBlob(uri).slice(this.offset, this.offset + length));
      this.offset += bytes.length;
      return bytes;
    },
    write(bytes) {
      const content = fileBlob(uri);
      const end = this.offset + bytes.length;
      const gap = new Uint8Array(Math.max(this.offset - content.size, 0));
      const before = content.slice(0, this.offset);
      put(uri, new Blob([before, gap, new Uint8Array(bytes), content.slice(end)]), false);
      this.offset = end;
      changed = true;
    },
    close() {
      if (changed) keep([pathOf(uri)]);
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

/** Unlike `fetch`, it tells how far an upload is. */
function request({ method, url, signal, headers = {}, body, onProgress }: Request) {
  return new Promise<{ status: number; response: Blob }>((resolve, reject) => {
    const exchange = new XMLHttpRequest();
    exchange.open(method, url);
    exchange.responseType = 'blob';
    for (const [name, value] of Object.entries(headers)) exchange.setRequestHeader(name, value);
    (body ? exchange.upload : exchange).onprogress = ({ loaded, total }) =>
      onProgress?.(loaded, total);
    exchange.onload = () => resolve(exchange);
    exchange.onerror = () => reject(new CodedError('ERR_NETWORK', `No answer from ${url}`));
    exchange.onabort = () => reject(signal.reason);
    signal.addEventListener('abort', () => exchange.abort());
    exchange.send(body);
  });
}
