import { memo, type ReactElement, useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  FlatList,
  type NativeScrollEvent,
  type NativeSyntheticEvent,
  Platform,
  Pressable,
  StyleSheet,
  useWindowDimensions,
  View,
} from 'react-native';
import { BoundedCell } from '@/components/ui/boundary';
import { BlurTarget, BlurTargetProvider } from '@/components/ui/glass-surface';
import { PageModal } from '@/components/ui/page-modal';
import { Spinner } from '@/components/ui/spinner';
import { useBackPress } from '@/hooks/use-back-press';
import { useKeptRow } from '@/hooks/use-kept-row';
import { usePageWidth } from '@/hooks/use-page-width';
import { useT } from '@/i18n/i18n';
import { onSideKeys } from '@/platform/input/side-keys';
import { ImageView } from '@/platform/views/image-view';
import { ZoomArea, ZoomWindow } from '@/platform/views/zoom-area';
import { C } from '@/theme/tokens';
import { MediaTransferOverlay } from './media-transfer-overlay';
import { ViewerBackButton } from './viewer-back-button';

export interface ImageViewerPage {
  key: string;
  /** Address of the full picture, once it is on this device. */
  uri?: string;
  /** Address of a small picture that is shown until the full one is drawn. */
  previewUri?: string;
  onPreviewError?: () => void;
  onError?: () => void;
  failed?: boolean | 'forever';
  /** Progress of the download, from 0 to 1. */
  progress?: number;
  /** Starts the download, or restarts it after a failure. */
  onRetry?: () => void;
  onCancel?: () => void;
  downloadSize?: string;
}

export interface RenderPageArgs {
  page: ImageViewerPage;
  index: number;
  width: number;
  height: number;
  /** Whether this page is the one on the screen. */
  active: boolean;
  /** Whether this page is on the screen or next to the one that is. */
  nearby: boolean;
  /** Whether swipes must not turn the page, for example because its picture is zoomed. */
  locked: boolean;
  onPagingLockChange: (locked: boolean) => void;
}

interface ViewerProps {
  pages: readonly ImageViewerPage[];
  /** Index of the first page to show. */
  start?: number;
  onClose: () => void;
  onPageChange?: (index: number) => void;
  /**
   * Draws a page. Without this function, or if it returns null, the viewer draws the page's
   * picture.
   */
  renderPage?: (args: RenderPageArgs) => ReactElement | null;
}

/** The image viewer in a window of its own, above everything else. */
export function ImageViewerModal({ visible, ...viewer }: ViewerProps & { visible: boolean }) {
  useKeptRow(visible);
  return (
    <PageModal
      aria-label="图片"
      animationType="fade"
      onRequestClose={viewer.onClose}
      statusBarTranslucent
      transparent
      visible={visible}
    >
      <ZoomWindow>{visible && <ImageViewer {...viewer} />}</ZoomWindow>
    </PageModal>
  );
}

/** Shows pages side by side, each as large as the window. */
export function ImageViewer({ pages, start = 0, onClose, onPageChange, renderPage }: ViewerProps) {
  // Lets Escape close the viewer from the start. The surrounding window notices the key only once
  // it has faded in.
  useBackPress(true, onClose);
  const width = usePageWidth();
  const { height } = useWindowDimensions();
  const [current, setCurrent] = useState(start);
  // While a page is zoomed, the user can't turn to another one. This lock only counts for one
  // window size: after a change, all pages are drawn anew, without zoom.
  const place = `${width}:${height}`;
  const [lockedPlace, setLockedPlace] = useState<string>();
  const locked = lockedPlace === place;
  const setLocked = (lock: boolean) => setLockedPlace(lock ? place : undefined);
  const list = useRef<FlatList<ImageViewerPage>>(null);

  function settle({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>): void {
    const position = nativeEvent.contentOffset.x / width;
    const index = Math.min(pages.length - 1, Math.max(0, Math.round(position)));
    // In browsers `onMomentumScrollEnd` is never called, so `onScroll` calls this, too. Positions
    // between two pages are ignored.
    if (locked || Math.abs(position - index) > 0.01 || index === current) return;
    setCurrent(index);
    onPageChange?.(index);
  }

  const turn = useEffectEvent((direction: -1 | 1) => {
    const index = current + direction;
    if (!locked && pages[index]) list.current?.scrollToIndex({ index, animated: true });
  });
  useEffect(() => onSideKeys((direction) => turn(direction)), []);

  function drawPage({ item: page, index }: { item: ImageViewerPage; index: number }) {
    const active = index === current;
    const nearby = Math.abs(index - current) <= 1;
    const view = { page, width, height, active };
    const args = { ...view, index, nearby, locked, onPagingLockChange: setLocked };
    return (
      renderPage?.(args) ?? (
        <ZoomableImagePage {...view} zoomed={active && locked} onZoomChange={setLocked} />
      )
    );
  }

  return (
    <BlurTargetProvider style={styles.window}>
      <BlurTarget style={styles.fill}>
        <FlatList
          key={place}
          ref={list}
          data={pages}
          extraData={`${current}:${locked}`}
          getItemLayout={(_, index) => ({ length: width, offset: index * width, index })}
          horizontal
          initialNumToRender={1}
          initialScrollIndex={current}
          keyExtractor={({ key }) => key}
          onMomentumScrollEnd={settle}
          onScroll={settle}
          pagingEnabled
          removeClippedSubviews={renderPage ? false : undefined}
          CellRendererComponent={BoundedCell}
          renderItem={drawPage}
          scrollEnabled={!locked}
          scrollEventThrottle={16}
          showsHorizontalScrollIndicator={false}
          tabIndex={0}
          windowSize={3}
        />
      </BlurTarget>
      <ViewerBackButton onPress={onClose} />
    </BlurTargetProvider>
  );
}

interface PageProps {
  page: ImageViewerPage;
  width: number;
  height: number;
  active: boolean;
  zoomed: boolean;
  onZoomChange: (zoomed: boolean) => void;
}

const UNKNOWN = { width: 0, height: 0 };

export const ZoomableImagePage = memo(
  ({ page, width, height, active, zoomed, onZoomChange }: PageProps) => {
    const { uri, previewUri } = page;
    const [size, setSize] = useState(UNKNOWN);
    /** Address of the full picture that has been drawn. */
    const [shown, setShown] = useState<string>();
    const window = { width, height };
    return (
      <View style={window}>
        {previewUri && (!uri || shown !== uri) && (
          <ImageView
            uri={previewUri}
            fit="contain"
            onError={page.onPreviewError}
            style={styles.preview}
          />
        )}
        {uri ? (
          <ZoomArea viewport={window} content={size} {...{ active, zoomed, onZoomChange }}>
            <View style={Platform.OS === 'web' ? StyleSheet.absoluteFill : styles.fine}>
              <ImageView
                key={uri}
                uri={uri}
                fit="contain"
                onLoad={setSize}
                onDisplay={() => setShown(uri)}
                onError={page.onError}
                style={StyleSheet.absoluteFill}
              />
            </View>
          </ZoomArea>
        ) : (
          <MissingPicture page={page} />
        )}
      </View>
    );
  },
);

/** Shows why the picture isn't there yet, and offers to download it. */
function MissingPicture({ page }: { page: ImageViewerPage }) {
  const { failed, progress, onRetry, onCancel, downloadSize } = page;
  const t = useT();
  if (failed || progress !== undefined) {
    return <MediaTransferOverlay {...{ failed, progress, onRetry, onCancel }} />;
  }
  return onRetry && downloadSize ? (
    <Pressable
      role="button"
      aria-label={t('下载')}
      onPress={onRetry}
      style={StyleSheet.absoluteFill}
    >
      <MediaTransferOverlay downloadSize={downloadSize} />
    </Pressable>
  ) : (
    <View style={[StyleSheet.absoluteFill, styles.centred]}>
      <Spinner color={C.white} />
    </View>
  );
}

const styles = StyleSheet.create({
  window: { backgroundColor: '#000000', flex: 1 },
  fill: { flex: 1 },
  // The picture is drawn at twice the size and scaled down. Phones keep only as many pixels of a
  // picture as its view has, which would make it unreadable when zoomed. Android refuses to draw
  // very large pictures, but not yet at twice the size.
  fine: {
    ...{ height: '200%', left: '-50%', position: 'absolute', top: '-50%', width: '200%' },
    transform: [{ scale: 0.5 }],
  },
  preview: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
  centred: { alignItems: 'center', justifyContent: 'center' },
});
