import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import {
  type FilePreviewKind,
  filePreviewErrorCode,
  filePreviewFailureReason,
} from '@/components/file-preview/file-kinds';
import { FilePasswordDialog } from '@/components/file-preview/file-password-dialog';
import {
  FilePreviewFailure,
  FilePreviewUnsupportedEncryption,
} from '@/components/file-preview/file-preview-failure';
import { OFFICE_UNSUPPORTED_ENCRYPTION } from '@/components/file-preview/office-format';
import { PDF_UNSUPPORTED_ENCRYPTION } from '@/components/file-preview/pages/document-attempt';
import type { FilePreviewSession } from '@/components/file-preview/preview-session';
import { useArchiveBrowsing } from '@/components/file-preview/zip/use-archive-browsing';
import { ZipArchiveView } from '@/components/file-preview/zip/zip-archive-view';
import { ZIP_UNSUPPORTED_ENCRYPTION } from '@/components/file-preview/zip/zip-preview-session';
import { IconShare20 } from '@/components/icons';
import {
  AnimatedBottomSheet,
  type AnimatedBottomSheetHandle,
} from '@/components/ui/animated-bottom-sheet';
import { AppText } from '@/components/ui/app-text';
import { ConfirmDialog } from '@/components/ui/confirm-dialog';
import { Spinner } from '@/components/ui/spinner';
import { useT } from '@/i18n/i18n';
import { keyboard } from '@/platform/input/keyboard';
import { C, R, S, T } from '@/theme/tokens';
import { createPreviewDismiss } from './preview-dismiss';
import { HEADER_HEIGHT, PreviewHeader, RoundButton } from './preview-header';
import { PreviewMenu } from './preview-menu';
import { PreviewSearchField, PreviewSearchResults } from './preview-search';
import { PreviewViewer } from './preview-viewer';
import { useDocumentView } from './use-document-view';
import { type PanelLayout, usePanelLayout } from './use-panel-layout';

export interface FilePreviewProps {
  name: string;
  kind: FilePreviewKind;
  /** Once the file is on this device. */
  uri?: string;
  size: number;
  loading: boolean;
  /** Why it couldn't be fetched. */
  error?: unknown;
  /** Fetches it anew. */
  onRetry: () => Promise<void>;
  onShare: () => void;
  /** The sheet begins to slide out. */
  onClosing: () => void;
  onClose: () => void;
}

const DOCUMENTS = new Set<FilePreviewKind>(['pdf', 'doc', 'docx', 'text', 'ppt', 'pptx', 'sheet']);

const UNSUPPORTED_ENCRYPTION = [
  OFFICE_UNSUPPORTED_ENCRYPTION,
  PDF_UNSUPPORTED_ENCRYPTION,
  ZIP_UNSUPPORTED_ENCRYPTION,
];

/** The sheet with one file, or with an archive and the file of it that was opened. */
export function FilePreviewContent({
  session,
  ...file
}: FilePreviewProps & { session: FilePreviewSession }) {
  const t = useT();
  const { phase, passwordPrompt } = useSyncExternalStore(session.subscribe, session.getSnapshot);
  const sheet = useRef<AnimatedBottomSheetHandle>(null);
  const dismissal = useRef<ReturnType<typeof createPreviewDismiss>>(null);
  const [isRetrying, setRetrying] = useState(false);
  const view = useDocumentView();
  const panel = usePanelLayout();
  /** While the sheet slides out nothing moves on it. */
  const [frozen, setFrozen] = useState<PanelLayout>();
  const layout = frozen ?? panel;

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
  const isDocument = DOCUMENTS.has(shown.kind) && !hasFailed;
  const isClosing = phase === 'closing' || phase === 'closed';
  const controlsBottom = 22 + Math.max(layout.bottomInset, S.lg);

  useEffect(() => () => dismissal.current?.dispose(), []);

  function close(): void {
    if (!session.beginClosing()) return;
    dismissal.current = createPreviewDismiss(file.onClose, panel.keyboardShown);
    setFrozen(panel);
    keyboard.dismiss();
    file.onClosing();
    sheet.current?.dismiss();
  }

  function back(): void {
    if (!session.isActive()) return;
    if (passwordPrompt) close();
    else if (view.isMenuOpen) view.showMenu(false);
    else if (view.isSearching) view.closeSearch();
    else if (entry) archive.closeEntry();
    else close();
  }

  function share(): void {
    if (session.isActive()) file.onShare();
  }

  async function retry(): Promise<void> {
    if (!session.isActive()) return;
    view.retry();
    if (entry && entries) return archive.openEntry(entry.item);
    if (isArchive && file.uri) return archive.retryListing();
    const task = session.begin({}, 'loading');
    if (!task) return;
    setRetrying(true);
    // The host tells itself how it went. This only fails when the preview closes.
    await task.run(file.onRetry).catch(() => {});
    // First, so that the viewer may begin its own.
    task.finish('rendering');
    setRetrying(false);
  }

  function rendered(message: string): void {
    if (!session.isActive()) return;
    const { kind } = shown;
    console.warn('file-preview render failed', { code: 'FILE_PREVIEW_RENDER', kind, message });
    if (entry) archive.relist();
    view.fail(message);
  }

  function drawContent() {
    if (phase === 'closed') return null;
    if (isWorking) return <Spinner size="large" style={styles.fill} />;
    if (error !== undefined) {
      const code = filePreviewErrorCode(view.error) ?? '';
      return file.error === undefined && UNSUPPORTED_ENCRYPTION.includes(code) ? (
        <FilePreviewUnsupportedEncryption onClose={close} />
      ) : (
        <FilePreviewFailure reason={filePreviewFailureReason(error)} onRetry={retry} />
      );
    }
    if (isArchive && !entry && entries) {
      return (
        <ZipArchiveView
          archiveName={file.name}
          archiveSize={file.size}
          entries={entries}
          folder={archive.folder}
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
        usesWebPdf={view.usesWebPdf}
        zoomPercent={view.zoom}
        searchQuery={view.query}
        searchMove={view.move}
        onSearchResult={view.found}
        onError={rendered}
      />
    );
  }

  return (
    <AnimatedBottomSheet
      ref={sheet}
      visible
      backdropColor="rgba(0,0,0,0.40)"
      fallbackHeight={layout.travel}
      interactionDisabled={isClosing}
      onBackdropPress={() => !passwordPrompt && close()}
      onDismissed={() => dismissal.current?.panelHidden()}
      onPanelLayout={panel.measure}
      onRequestClose={back}
      panelStyle={[
        styles.panel,
        { paddingBottom: layout.bottomInset, top: layout.top },
        frozen && { bottom: 'auto', height: frozen.height },
      ]}
      statusBarTranslucent
    >
      <View style={[styles.fill, !hasFailed && styles.belowHeader]}>{drawContent()}</View>

      {view.isSearching ? (
        <PreviewSearchField view={view} onCancel={back} />
      ) : (
        <PreviewHeader
          name={shown.name}
          isEntry={!!entry}
          isFloating={hasFailed}
          canDrag={!isClosing && !passwordPrompt && !view.isMenuOpen}
          onBack={back}
          onClose={close}
          onMore={() => view.showMenu(true)}
        />
      )}
      {view.isSearching && view.query.trim() !== '' && !hasFailed && (
        <PreviewSearchResults view={view} bottom={aboveKeyboard(layout) ?? controlsBottom} />
      )}
      {file.uri && !file.loading && !view.isSearching && !hasFailed && (
        <RoundButton
          label={t('分享')}
          onPress={share}
          style={[styles.share, { bottom: controlsBottom }]}
        >
          <IconShare20 />
        </RoundButton>
      )}
      {view.isMenuOpen && <PreviewMenu view={view} isDocument={isDocument} onShare={share} />}

      {passwordPrompt && (
        <FilePasswordDialog
          prompt={passwordPrompt}
          width={layout.width}
          height={layout.height}
          fullHeight={layout.fullHeight}
          keyboardHeight={layout.keyboardHeight}
          bottomInset={layout.bottomInset}
          closing={isClosing}
          onSubmit={session.submitPassword}
          onEdit={session.editPassword}
          onCancel={close}
        />
      )}
      <ConfirmDialog
        visible={archive.isTooLarge}
        title="无法预览"
        message={t('压缩包内容超过 {limit} MB，暂不支持预览。', { limit: 100 })}
        confirmLabel="确认"
        confirmColor={C.inkAccent}
        onConfirm={archive.hideTooLarge}
      />
    </AnimatedBottomSheet>
  );
}

/** The panel itself may have made room for the keyboard already. */
function aboveKeyboard(layout: PanelLayout): number | undefined {
  const { keyboardHeight, fullHeight, height, bottomInset } = layout;
  if (keyboardHeight === 0) return;
  return Math.max(0, keyboardHeight - Math.max(0, fullHeight - height) - bottomInset) + 22;
}

const styles = StyleSheet.create({
  panel: {
    backgroundColor: C.bgPage,
    borderCurve: 'continuous',
    borderTopLeftRadius: R.xl,
    borderTopRightRadius: R.xl,
    overflow: 'hidden',
  },
  fill: { flex: 1 },
  belowHeader: { paddingTop: HEADER_HEIGHT },
  nothing: { ...T.body, color: C.textSecondary, margin: 'auto' },
  share: {
    boxShadow: '0px 4px 16px rgba(15, 22, 34, 0.12)',
    position: 'absolute',
    right: S.lg,
  },
});
