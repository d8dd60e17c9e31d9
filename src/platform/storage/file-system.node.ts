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
import type * as Phones from './file-system';
import { nodeFolder } from './node-folder';
import { startTransfer } from './transfer';

export const fileSystem: Phones.FileSystem = {
  get documentFolder() {
    return `${pathToFileURL(nodeFolder('documents'))}/`;
  },
  get cacheFolder() {
    return `${pathToFileURL(nodeFolder('cache'))}/`;
  },

  info(uri) {
    const found = statSync(fileURLToPath(uri), { throwIfNoEntry: false });
    if (!found) return null;
    const isDirectory = found.isDirectory();
    return {
      isDirectory,
      size: isDirectory ? 0 : found.size,
      createdAt: found.birthtimeMs,
      modifiedAt: found.mtimeMs,
    };
  },

  list: (folder) => readdirSync(fileURLToPath(folder)),
  makeFolder: (folder) => void mkdirSync(fileURLToPath(folder), { recursive: true }),
  remove: (uri) => rmSync(fileURLToPath(uri), { recursive: true, force: true }),
  move: (from, to) => renameSync(fileURLToPath(from), fileURLToPath(to)),
  copy: async (from, to) => copyFileSync(fileURLToPath(from), fileURLToPath(to)),
  read: (uri) => new Uint8Array(readFileSync(fileURLToPath(uri))),
  write: (uri, bytes) => writeFileSync(fileURLToPath(uri), bytes),
  open: (uri, mode) => toHandle(openSync(fileURLToPath(uri), mode === 'read' ? 'r' : 'w+')),

  freeSpace() {
    const { bavail, bsize } = statfsSync(nodeFolder('documents'));
    return bavail * bsize;
  },

  upload: (uri, url, { method, headers, onProgress }) =>
    startTransfer(async (signal) => {
      const body = readFileSync(fileURLToPath(uri));
      const answer = await fetch(url, { method, headers, body, signal });
      onProgress?.(body.length, body.length);
      return { status: answer.status, body: await answer.text() };
    }),

  download: (url, uri, { onProgress } = {}) =>
    startTransfer(async (signal) => {
      const answer = await fetch(url, { signal });
      if (answer.ok) {
        const bytes = new Uint8Array(await answer.arrayBuffer());
        onProgress?.(bytes.length, bytes.length);
        writeFileSync(fileURLToPath(uri), bytes);
      }
      return { status: answer.status, body: '' };
    }),
};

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
    write(bytes) {
      writeSync(file, bytes, 0, bytes.length, this.offset);
      this.offset += bytes.length;
    },
    close: () => closeSync(file),
  };
}
