import {
  closeSync,
  copyFileSync,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { limitedText } from '@/lib/limited-text';
import type * as Phones from './file-system';
import { nodeFolder } from './node-folder';
import { startTransfer, startUpload } from './transfer';

const PIECE_BYTES = 1024 * 1024;

/** Windows allows no colon in a file's name, but the folders of identities have some. */
const pathOf = (uri: string) => fileURLToPath(uri.replaceAll('%3A', '%253A'));

export const fileSystem: Phones.FileSystem = {
  get documentFolder() {
    return `${pathToFileURL(nodeFolder('documents'))}/`;
  },
  get cacheFolder() {
    return `${pathToFileURL(nodeFolder('cache'))}/`;
  },
  emptiesCache: true,

  info(uri) {
    const found = statSync(pathOf(uri), { throwIfNoEntry: false });
    if (!found) return null;
    const isDirectory = found.isDirectory();
    return {
      isDirectory,
      size: isDirectory ? 0 : found.size,
      createdAt: found.birthtimeMs,
      modifiedAt: found.mtimeMs,
    };
  },

  list: (folder) => readdirSync(pathOf(folder)).map((name) => name.replaceAll('%3A', ':')),
  makeFolder: (folder) => void mkdirSync(pathOf(folder), { recursive: true }),
  remove: (uri) => rmSync(pathOf(uri), { recursive: true, force: true }),
  move: (from, to) => renameSync(pathOf(from), pathOf(to)),
  copy: async (from, to) => copyFileSync(pathOf(from), pathOf(to)),
  read(uri) {
    const { buffer, byteOffset, length } = readFileSync(pathOf(uri));
    return new Uint8Array(buffer, byteOffset, length);
  },
  // Node's own asynchronous reading takes several times as long, and no page is blocked here.
  readAsync: async (uri) => fileSystem.read(uri),
  write: (uri, bytes) => writeFileSync(pathOf(uri), bytes),
  writeAsync: async (uri, bytes) => fileSystem.write(uri, bytes),
  open: (uri, mode) => toHandle(openSync(pathOf(uri), mode === 'read' ? 'r' : 'w+')),

  whenKept: async () => {},
  freeSpace() {
    const { bavail, bsize } = statfsSync(nodeFolder('documents'));
    return bavail * bsize;
  },

  upload: (uri, url, { method, headers, onProgress }) =>
    startUpload(onProgress, async (signal, report) => {
      const file = fileSystem.open(uri, 'read');
      try {
        const answer = await fetch(url, {
          ...{ method, signal, duplex: 'half' },
          headers: { ...headers, 'Content-Length': String(file.size) },
          body: piecesOf(file, report) as unknown as ReadableStream,
        });
        return { status: answer.status, body: await limitedText(answer) };
      } finally {
        file.close();
      }
    }),

  download: (url, uri, { onProgress } = {}) =>
    startTransfer(async (signal) => {
      const answer = await fetch(url, { signal });
      if (answer.ok) await writeBody(answer, pathOf(uri), onProgress);
      return { status: answer.status, body: '' };
    }),
};

/** Yields a file in pieces, so that large files are never in memory as a whole. */
async function* piecesOf(file: Phones.FileHandle, report: (done: number, total: number) => void) {
  while (file.offset < file.size) {
    yield file.read(PIECE_BYTES);
    report(file.offset, file.size);
  }
}

async function writeBody(
  { headers, body }: Response,
  path: string,
  onProgress?: Phones.TransferOptions['onProgress'],
): Promise<void> {
  const part = `${path}.download`;
  const file = openSync(part, 'w');
  try {
    let done = 0;
    for await (const piece of body ?? []) {
      writeSync(file, piece);
      done += piece.length;
      onProgress?.(done, Number(headers.get('content-length')));
    }
    renameSync(part, path);
  } finally {
    closeSync(file);
    rmSync(part, { force: true });
  }
}

function toHandle(file: number): Phones.FileHandle {
  return {
    offset: 0,
    get size() {
      return fstatSync(file).size;
    },
    read(length) {
      const bytes = new Uint8Array(Math.min(length, Math.max(this.size - this.offset, 0)));
      readSync(file, bytes, 0, bytes.length, this.offset);
      this.offset += bytes.length;
      return bytes;
    },
    async readAsync(length) {
      return this.read(length);
    },
    write(bytes) {
      writeSync(file, bytes, 0, bytes.length, this.offset);
      this.offset += bytes.length;
    },
    async writeAsync(bytes) {
      this.write(bytes);
    },
    close: () => closeSync(file),
  };
}
