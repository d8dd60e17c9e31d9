import { useState } from 'react';
import type { FilePreviewKind } from '@/components/file-preview/file-kinds';
import type { FilePreviewSession } from '@/components/file-preview/preview-session';
import { useArchiveBrowsing } from '@/components/file-preview/zip/use-archive-browsing';
import { useDocumentView } from './use-document-view';

export interface PreviewedFile {
  name: string;
  kind: FilePreviewKind;
  /** Address of the file, once it is on this device. */
  uri?: string;
  size: number;
  loading: boolean;
  /** The error of a failed download. */
  error?: unknown;
  /** Downloads the file, unless this device still has it. */
  onRetry: () => Promise<void>;
}

const DOCUMENTS = new Set<FilePreviewKind>(['pdf', 'doc', 'docx', 'text', 'ppt', 'pptx', 'sheet']);

export type ShownFile = ReturnType<typeof useShownFile>;

/**
 * The file that the sheet shows, with its state: `file` itself or, if that is an archive, the entry
 * that the user has opened.
 */
export function useShownFile(session: FilePreviewSession, file: PreviewedFile) {
  const [isRetrying, setRetrying] = useState(false);
  const view = useDocumentView();
  const isArchive = file.kind === 'zip';
  const archive = useArchiveBrowsing({
    session,
    name: file.name,
    uri: isArchive && !isRetrying ? file.uri : undefined,
    onTurn: view.restart,
    onFailed: view.fail,
  });
  const { entry, entries } = archive;
  const shown = entry ? { ...entry.item, kind: entry.kind, uri: entry.uri } : file;

  const isWorking = file.loading || isRetrying || archive.isWorking || archive.isListing;
  const error = file.error ?? view.error ?? archive.error;
  const hasFailed = !isWorking && error !== undefined;

  async function retry(): Promise<void> {
    if (!session.isActive()) return;
    view.retry();
    if (entry && entries) return archive.openEntry(entry.item);
    if (isArchive && file.uri) return archive.retryListing();
    const task = session.begin({}, 'loading');
    if (!task) return;
    setRetrying(true);
    // `file` itself reports a failed download. `run` only throws if the preview closes meanwhile.
    await task.run(file.onRetry).catch(() => {});
    // The preview runs only one task at a time. The download's task must end before `setRetrying`
    // shows the viewer, which starts another.
    task.finish('rendering');
    setRetrying(false);
  }

  /** Called when the file couldn't be drawn. Logs the error and shows it. */
  function failed(message: string): void {
    if (!session.isActive()) return;
    const { kind } = shown;
    console.warn('file-preview render failed', { code: 'FILE_PREVIEW_RENDER', kind, message });
    if (entry) archive.relist();
    view.fail(message);
  }

  return {
    ...{ archive, view, error, hasFailed, isWorking, retry, failed },
    ...{ name: shown.name, kind: shown.kind, size: shown.size, uri: shown.uri },
    isEntry: entry !== undefined,
    /** Whether the file can be searched and zoomed. */
    isDocument: DOCUMENTS.has(shown.kind) && !hasFailed,
  };
}
