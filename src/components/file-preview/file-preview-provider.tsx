import { createContext, type ReactNode, useContext, useEffect, useRef } from 'react';
import { Toast } from '@/components/ui/toast';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import type { FileReference } from '@/services/media/cache-keys';

export interface FilePreviewRequest {
  /** The same for the same content. */
  sourceKey: string;
  source: FileReference;
  name: string;
  mime: string;
  /** In bytes. */
  size: number;
  /** Of an own file. */
  localUri?: string;
}

type OpenFile = (request: FilePreviewRequest) => void;

const OpenFileContext = createContext<OpenFile | null>(null);

export function useOpenFilePreview(): OpenFile {
  const open = useContext(OpenFileContext);
  if (!open) throw new Error('FilePreviewProvider is required to open a file');
  return open;
}

interface Props {
  /** A file belongs to the page on which it was opened. */
  scopeKey: string;
  children: ReactNode;
}

/** Fetches a file and hands it to the system, one at a time. The app itself shows none yet. */
export function FilePreviewProvider({ scopeKey, children }: Props) {
  const t = useT();
  const [toast, showToast] = useToast();
  const running = useRef<AbortController>(null);
  useEffect(() => () => running.current?.abort(), [scopeKey]);

  async function open({ source, name, mime, localUri }: FilePreviewRequest): Promise<void> {
    if (running.current) return;
    const controller = new AbortController();
    const { signal } = controller;
    running.current = controller;
    const waiting = setTimeout(() => showToast(t('下载中'), { duration: WAITING_MS }), 300);
    try {
      const files = await import('@/services/file-preview/file-access');
      const uri = await files.resolveFileUri(source, name, localUri, { signal });
      clearTimeout(waiting);
      showToast('', { duration: 0 });
      await files.shareFile(source, uri, name, t('文件'), mime, signal);
    } catch (error) {
      if (signal.aborted) return showToast('', { duration: 0 });
      logFailure('[file-preview] open_failed')(error);
      showToast(t('操作失败，请重试'), { kind: 'err' });
    } finally {
      clearTimeout(waiting);
      running.current = null;
    }
  }

  return (
    <OpenFileContext value={(request) => void open(request)}>
      {children}
      <Toast {...toast} />
    </OpenFileContext>
  );
}

/** Until the file is there. */
const WAITING_MS = 600_000;
