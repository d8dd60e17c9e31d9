import { useEffect, useRef, useState } from 'react';
import { useT } from '@/i18n/i18n';
import { messageOf } from '@/lib/errors';
import { hideUrls } from '@/lib/hide-urls';
import { useLasting } from '@/lib/use-lasting';
import { resolveFileUri, shareFile } from '@/services/file-preview/file-access';
import { filePreviewKind } from './file-kinds';
import type { FilePreviewRequest } from './file-preview-provider';
import { FilePreviewSheet } from './sheet/file-preview-sheet';

interface Props {
  request: FilePreviewRequest;
  onClose: () => void;
}

interface LoadedFile {
  /** The address of the loaded file. It is kept while a retry loads the file again. */
  uri?: string;
  error?: unknown;
  isLoading: boolean;
}

/**
 * Shows the opened file, which is downloaded if necessary, and lets the user share it with other
 * apps.
 */
export function ActiveFilePreview({ request, onClose }: Props) {
  const { sourceKey, source, name, mime, size, localUri } = request;
  const t = useT();
  const [file, setFile] = useState<LoadedFile>({ isLoading: true });
  const loading = useRef<AbortController>(null);
  const sharing = useRef<AbortController>(null);

  async function load(): Promise<void> {
    loading.current?.abort();
    const controller = new AbortController();
    loading.current = controller;
    setFile(({ uri }) => ({ uri, isLoading: true }));
    const { signal } = controller;
    try {
      const uri = await resolveFileUri(source, name, localUri, { signal });
      if (!signal.aborted) setFile({ uri, isLoading: false });
    } catch (error) {
      if (signal.aborted) return;
      warn('file-preview load failed', 'FILE_PREVIEW_LOAD', error);
      setFile(({ uri }) => ({ uri, error, isLoading: false }));
    }
  }

  /**
   * Shares the whole file, even if one entry of an archive is shown. Returns false if that failed.
   */
  async function share(): Promise<boolean> {
    if (!file.uri || sharing.current) return true;
    const controller = new AbortController();
    sharing.current = controller;
    const { signal } = controller;
    const isShared = await shareFile(source, file.uri, name, t('文件'), mime, signal).then(
      () => true,
      (error) => {
        warn('file-preview share failed', 'FILE_PREVIEW_SHARE', error);
        return signal.aborted;
      },
    );
    sharing.current = null;
    return isShared;
  }

  function warn(text: string, code: string, error: unknown): void {
    console.warn(text, { code, sourceKey, message: hideUrls(messageOf(error)) });
  }

  function end(): void {
    loading.current?.abort();
    sharing.current?.abort();
  }

  const lasting = useLasting({ load, end });
  useEffect(() => {
    void lasting.load();
    return () => void lasting.end();
  }, [lasting]);

  return (
    <FilePreviewSheet
      {...{ sourceKey, name, size, onClose }}
      kind={filePreviewKind(name, mime)}
      uri={file.uri}
      loading={file.isLoading}
      error={file.error}
      onRetry={load}
      onShare={share}
      onClosing={end}
    />
  );
}
