// Lets the user browse an archive without unpacking it. Only the opened file is unpacked.
//
//   listed ─▶ name and size ─ openList ─▶ (password) ─▶ folders ─ openEntry ─▶ (password) ─▶ a file
//     ▲                                                     ▲                                  │
//     └─ retryListing                                       └────────────── closeEntry ────────┘
//
// Each listing has a worker of its own. When an unpacked file is closed or can't be shown, the
// archive is listed again, and the old worker deletes the file.

import { useEffect, useRef, useState } from 'react';
import {
  type FilePreviewKind,
  filePreviewErrorCode,
  filePreviewFailureReason,
  filePreviewKind,
} from '@/components/file-preview/file-kinds';
import type { FilePreviewSession, PreviewTask } from '@/components/file-preview/preview-session';
import type { ZipEntry } from '@/platform/storage/zip';
import { extractPreviewEntry, unlockPreviewArchive } from './zip-preview-passwords';
import {
  assertZipPreviewSize,
  isSafeZipPath,
  isZipPreviewLimitError,
  type ZipFolderItem,
} from './zip-preview-rules';
import { createZipPreviewSession, type ZipPreviewSession } from './zip-preview-session';

interface Listing {
  /** Address of the listed archive. */
  source: string;
  entries?: ZipEntry[];
  error?: unknown;
}

export interface OpenArchiveEntry {
  item: ZipFolderItem;
  kind: FilePreviewKind;
  /** Address of the file, once it is unpacked. */
  uri?: string;
}

interface Options {
  session: FilePreviewSession;
  /** Address of the archive. Undefined if the file isn't an archive or is still loading. */
  uri?: string;
  name: string;
  /** Called when the preview shows another file of the archive, or goes back to the list. */
  onTurn: () => void;
  onFailed: (error: unknown) => void;
}

/** `cameFrom` is the path of the file or folder that was shown before. */
const AT_FIRST = { isListOpen: false, folder: '', cameFrom: '' };

export function useArchiveBrowsing({ session, uri, name, onTurn, onFailed }: Options) {
  const worker = useRef<ZipPreviewSession>(null);
  const [round, setRound] = useState(0);
  const [listed, setListing] = useState<Listing>();
  const [place, setPlace] = useState(AT_FIRST);
  const [entry, setEntry] = useState<OpenArchiveEntry>();
  const [isWorking, setWorking] = useState(false);
  const [isTooLarge, setTooLarge] = useState(false);
  const listing = listed?.source === uri ? listed : undefined;

  async function list(zip: ZipPreviewSession, task: PreviewTask, source: string): Promise<void> {
    try {
      const entries = await task.run(zip.list);
      task.finish('ready');
      setListing({ source, entries });
    } catch (error) {
      if (!task.isActive()) return;
      console.warn('file-preview archive listing failed', { code: 'ZIP_LIST' });
      task.finish('failed', filePreviewFailureReason(error));
      setListing({ source, error });
    }
  }

  // Lists the archive. `relist` changes `round` to list the same archive again.
  useEffect(() => {
    if (!uri || !session.isActive()) return;
    const created = createZipPreviewSession(uri);
    const owned = session.own(created);
    const task = session.begin({}, 'loading');
    worker.current = created;
    if (task) void list(created, task, uri);
    return () => {
      worker.current = null;
      if (task?.isActive()) session.cancelTask();
      void owned.release();
    };
  }, [session, uri, round]);

  /**
   * Runs the steps of `task`, which may ask for a password. If a step fails, marks `task` as failed
   * and passes the error to `failed`.
   */
  async function work(
    task: PreviewTask,
    steps: () => Promise<void>,
    failed: (error: unknown) => void,
  ) {
    setWorking(true);
    try {
      await steps();
    } catch (error) {
      if (!task.isActive()) return;
      task.finish('failed', filePreviewFailureReason(error));
      failed(error);
    }
    if (task.isActive()) setWorking(false);
  }

  function relist(): void {
    session.cancelTask();
    setRound((last) => last + 1);
  }

  async function openList(): Promise<void> {
    const zip = worker.current;
    const entries = listing?.entries;
    if (!zip || !entries || !session.isActive()) return;
    const open = () => setPlace({ ...AT_FIRST, isListOpen: true });
    if (!entries.some(({ isDirectory, isEncrypted }) => isEncrypted && !isDirectory)) return open();

    const task = session.begin({}, 'loading');
    if (!task) return;
    await work(
      task,
      async () => {
        await unlockPreviewArchive({ session, task, worker: zip, entries, archiveName: name });
        if (!task.isActive()) return;
        task.finish('ready');
        open();
      },
      (error) => {
        warn('file-preview archive password verification failed', error, 'ZIP_VERIFY');
        if (isZipPreviewLimitError(error)) setTooLarge(true);
        else onFailed(error);
      },
    );
  }

  /** Returns to the folder that contains the file. */
  function closeEntry(): void {
    relist();
    setEntry(undefined);
    setWorking(false);
    onTurn();
  }

  async function openEntry(item: ZipFolderItem): Promise<void> {
    const zip = worker.current;
    const entries = listing?.entries;
    if (!zip || !entries || item.isDirectory || !isSafeZipPath(item.path)) return;
    const task = session.begin({ entryPath: item.path }, 'extracting');
    if (!task) return;

    const kind = filePreviewKind(item.name);
    // Archives inside an archive can't be opened.
    const opened = { item, kind: kind === 'zip' ? 'unsupported' : kind } as const;
    onTurn();
    setPlace((now) => ({ ...now, cameFrom: item.path }));
    setEntry(opened);
    await work(
      task,
      async () => {
        assertZipPreviewSize(entries);
        if (opened.kind === 'unsupported') return task.finish('ready');
        const files = { session, task, worker: zip, item, entries, archiveName: name };
        const extracted = await extractPreviewEntry(files);
        if (!task.isActive()) return;
        // Ends the task of unpacking the file, because the file's viewer starts a task of its own.
        task.finish('rendering');
        setEntry({ ...opened, uri: extracted });
      },
      (error) => {
        warn('file-preview archive extraction failed', error, 'ZIP_EXTRACT');
        if (!isZipPreviewLimitError(error)) return onFailed(error);
        closeEntry();
        setPlace(AT_FIRST);
        setTooLarge(true);
      },
    );
  }

  return {
    ...{ ...place, entry, isTooLarge, isWorking },
    entries: listing?.entries,
    error: listing?.error,
    isListing: uri !== undefined && !listing,
    ...{ openList, openEntry, closeEntry, relist },
    openFolder: (folder: string) =>
      setPlace((now) => ({ isListOpen: true, folder, cameFrom: now.folder })),
    retryListing(): void {
      setListing(undefined);
      setEntry(undefined);
      relist();
    },
    hideTooLarge: () => setTooLarge(false),
  };
}

function warn(text: string, error: unknown, otherwise: string): void {
  console.warn(text, { code: filePreviewErrorCode(error) ?? otherwise });
}
