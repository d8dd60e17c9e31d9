import { StyleSheet } from 'react-native';
import {
  filePreviewErrorCode,
  filePreviewFailureReason,
} from '@/components/file-preview/file-kinds';
import {
  FilePreviewFailure,
  FilePreviewUnsupportedEncryption,
} from '@/components/file-preview/file-preview-failure';
import { OFFICE_UNSUPPORTED_ENCRYPTION } from '@/components/file-preview/office-format';
import { PDF_UNSUPPORTED_ENCRYPTION } from '@/components/file-preview/pages/document-attempt';
import { ZipArchiveView } from '@/components/file-preview/zip/zip-archive-view';
import { ZIP_UNSUPPORTED_ENCRYPTION } from '@/components/file-preview/zip/zip-preview-session';
import { AppText } from '@/components/ui/app-text';
import { Spinner } from '@/components/ui/spinner';
import { C, T } from '@/theme/tokens';
import { PreviewViewer } from './preview-viewer';
import type { PreviewedFile, ShownFile } from './use-shown-file';

const UNSUPPORTED_ENCRYPTION = [
  OFFICE_UNSUPPORTED_ENCRYPTION,
  PDF_UNSUPPORTED_ENCRYPTION,
  ZIP_UNSUPPORTED_ENCRYPTION,
];

interface Props {
  file: PreviewedFile;
  shown: ShownFile;
  onClose: () => void;
}

/**
 * The content below the header: the file, the archive's list, or the reason why neither can be
 * shown.
 */
export function PreviewBody({ file, shown, onClose }: Props) {
  const { archive, view, error } = shown;
  if (shown.isWorking) return <Spinner size="large" style={styles.fill} />;
  if (error !== undefined) {
    const code = filePreviewErrorCode(view.error) ?? '';
    return file.error === undefined && UNSUPPORTED_ENCRYPTION.includes(code) ? (
      <FilePreviewUnsupportedEncryption onClose={onClose} />
    ) : (
      <FilePreviewFailure reason={filePreviewFailureReason(error)} onRetry={shown.retry} />
    );
  }
  if (archive.entries && !shown.isEntry) {
    return (
      <ZipArchiveView
        archiveName={file.name}
        archiveSize={file.size}
        entries={archive.entries}
        folder={archive.folder}
        cameFrom={archive.cameFrom}
        listOpen={archive.isListOpen}
        onOpenList={() => void archive.openList()}
        onFolder={archive.openFolder}
        onFile={(item) => void archive.openEntry(item)}
      />
    );
  }
  if (!file.uri) return <AppText style={styles.nothing}>无法预览此文件</AppText>;
  return (
    <PreviewViewer
      key={`${view.attempt}:${shown.uri}`}
      kind={shown.kind}
      name={shown.name}
      size={shown.size}
      uri={shown.uri ?? ''}
      videoPlace={view.videoPlace}
      documentPlace={view.documentPlace}
      usesWebPdf={view.usesWebPdf}
      zoomPercent={view.zoom}
      searchQuery={view.query}
      searchMove={view.move}
      onSearchResult={view.found}
      onError={shown.failed}
    />
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  nothing: { ...T.body, color: C.textSecondary, margin: 'auto' },
});
