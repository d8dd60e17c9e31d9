import {
  PreviewSessionProvider,
  usePreviewSession,
} from '@/components/file-preview/preview-session-provider';
import { FilePreviewContent, type FilePreviewProps } from './file-preview-content';

/** Shows one file from a chat above all pages. */
export function FilePreviewSheet(props: FilePreviewProps & { sourceKey: string }) {
  const { sourceKey, ...file } = props;
  return (
    <PreviewSessionProvider key={sourceKey} sourceKey={sourceKey} onInvalidated={file.onClose}>
      <WithSession {...file} />
    </PreviewSessionProvider>
  );
}

function WithSession(props: FilePreviewProps) {
  const session = usePreviewSession();
  return session && <FilePreviewContent {...props} session={session} />;
}
