import { StyleSheet, View } from 'react-native';
import type { FilePreviewKind } from '@/components/file-preview/file-kinds';
import { formatFileNameForDisplay } from '@/components/file-preview/file-name-display';
import { ImageFilePreview } from '@/components/file-preview/image-file-preview';
import { LocalDocumentWebView } from '@/components/file-preview/local-document-web-view';
import { LocalVideoPreview } from '@/components/file-preview/local-video-preview';
import { OfficeFilePreview } from '@/components/file-preview/office-file-preview';
import { NativePdfPreview } from '@/components/file-preview/pages/native-pdf-preview';
import type { SearchableViewerProps } from '@/components/file-preview/viewer-props';
import { formatArchiveSize } from '@/components/file-preview/zip/archive-size';
import { ZipFileIcon } from '@/components/file-preview/zip/zip-file-icon';
import type { VideoPlace } from '@/components/media/video/use-video-place';
import { AppText } from '@/components/ui/app-text';
import { C, S, T } from '@/theme/tokens';

interface Props extends SearchableViewerProps {
  kind: FilePreviewKind;
  size: number;
  /** Whether the web viewer shows a PDF, and not the native viewer, which has no search. */
  usesWebPdf: boolean;
  videoPlace: VideoPlace;
}

/** Shows one file in the viewer for its kind. Change the `key` to start with a new viewer. */
export function PreviewViewer({ kind, size, usesWebPdf, videoPlace, ...file }: Props) {
  switch (kind) {
    case 'pdf':
      if (!usesWebPdf) return <NativePdfPreview {...file} />;
      return <LocalDocumentWebView {...file} kind={kind} />;
    case 'text':
      return <LocalDocumentWebView {...file} kind={kind} />;
    case 'doc':
    case 'docx':
    case 'ppt':
    case 'pptx':
    case 'sheet':
      return <OfficeFilePreview {...file} kind={kind} />;
    case 'image':
      return <ImageFilePreview {...file} />;
    case 'video':
      return <LocalVideoPreview {...file} place={videoPlace} />;
    default:
      return <UnsupportedFile name={file.name} size={size} />;
  }
}

const UnsupportedFile = ({ name, size }: { name: string; size: number }) => (
  <View style={styles.centre}>
    <ZipFileIcon zipper={false} />
    <AppText raw numberOfLines={2} style={styles.name}>
      {formatFileNameForDisplay(name)}
    </AppText>
    <AppText raw style={styles.size}>
      {formatArchiveSize(size)}
    </AppText>
    <AppText style={styles.size}>暂不支持预览此格式</AppText>
  </View>
);

const styles = StyleSheet.create({
  centre: {
    alignItems: 'center',
    flex: 1,
    gap: S.sm,
    justifyContent: 'center',
    padding: S.xxl,
  },
  name: { ...T.itemTitle, color: C.ink, marginTop: S.sm, textAlign: 'center' },
  size: { ...T.caption, color: C.textSecondary, textAlign: 'center' },
});
