import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import { FilePasswordDialog } from '@/components/file-preview/file-password-dialog';
import type { FilePreviewSession } from '@/components/file-preview/preview-session';
import { IconShare20 } from '@/components/icons';
import {
  AnimatedBottomSheet,
  type AnimatedBottomSheetHandle,
} from '@/components/ui/animated-bottom-sheet';
import { ConfirmDialog } from '@/components/ui/confirm-dialog';
import { Toast } from '@/components/ui/toast';
import { FAILURE, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { keyboard } from '@/platform/input/keyboard';
import { C, S } from '@/theme/tokens';
import { PreviewBody } from './preview-body';
import { createPreviewDismiss } from './preview-dismiss';
import { HEADER_HEIGHT, PreviewHeader, RoundButton } from './preview-header';
import { PreviewMenu } from './preview-menu';
import { PreviewSearchField, PreviewSearchResults } from './preview-search';
import { type PanelLayout, usePanelLayout } from './use-panel-layout';
import { type PreviewedFile, useShownFile } from './use-shown-file';

/** Height of the player's controls. The share button stands above them. */
const PLAYER_CONTROLS_HEIGHT = 48;

export interface FilePreviewProps extends PreviewedFile {
  /** Shares the file with other apps. Returns false if that failed. */
  onShare: () => Promise<boolean>;
  /** Called when the sheet starts to slide out. */
  onClosing: () => void;
  onClose: () => void;
}

/** The sheet around a previewed file. It also handles closing. */
export function FilePreviewContent({
  session,
  ...file
}: FilePreviewProps & { session: FilePreviewSession }) {
  const t = useT();
  const { phase, passwordPrompt } = useSyncExternalStore(session.subscribe, session.getSnapshot);
  const sheet = useRef<AnimatedBottomSheetHandle>(null);
  const dismissal = useRef<ReturnType<typeof createPreviewDismiss>>(null);
  const shown = useShownFile(session, file);
  const { archive, view, hasFailed } = shown;
  const panel = usePanelLayout();
  const [toast, showToast] = useToast();
  /**
   * The layout at the moment of closing. It stays fixed while the sheet slides out, even though the
   * keyboard closes.
   */
  const [frozen, setFrozen] = useState<PanelLayout>();
  const layout = frozen ?? panel;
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
    else if (shown.isEntry) archive.closeEntry();
    else close();
  }

  async function share(): Promise<void> {
    if (session.isActive() && !(await file.onShare())) showToast('操作失败，请重试', FAILURE);
  }

  return (
    <AnimatedBottomSheet
      ref={sheet}
      aria-label={file.name}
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
      <View style={[styles.fill, !hasFailed && styles.belowHeader]}>
        {phase !== 'closed' && <PreviewBody file={file} shown={shown} onClose={close} />}
      </View>

      {view.isSearching ? (
        <PreviewSearchField view={view} onCancel={back} />
      ) : (
        <PreviewHeader
          name={shown.name}
          isEntry={shown.isEntry}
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
          style={[
            styles.share,
            { bottom: controlsBottom + (shown.kind === 'video' ? PLAYER_CONTROLS_HEIGHT : 0) },
          ]}
        >
          <IconShare20 />
        </RoundButton>
      )}
      {view.isMenuOpen && <PreviewMenu view={view} isDocument={shown.isDocument} onShare={share} />}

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
      <Toast {...toast} />
    </AnimatedBottomSheet>
  );
}

/**
 * How far above the panel's bottom the search results must stand, so that the keyboard doesn't
 * cover them. The panel may already have shrunk by a part of the keyboard's height.
 */
function aboveKeyboard(layout: PanelLayout): number | undefined {
  const { keyboardHeight, fullHeight, height, bottomInset } = layout;
  if (keyboardHeight === 0) return;
  return Math.max(0, keyboardHeight - Math.max(0, fullHeight - height) - bottomInset) + 22;
}

const styles = StyleSheet.create({
  panel: {
    backgroundColor: C.bgPage,
    borderCurve: 'continuous',
  },
  fill: { flex: 1 },
  belowHeader: { paddingTop: HEADER_HEIGHT },
  share: {
    boxShadow: '0px 4px 16px rgba(15, 22, 34, 0.12)',
    position: 'absolute',
    right: S.lg,
  },
});
