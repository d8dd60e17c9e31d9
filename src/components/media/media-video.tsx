import { use, useEffect } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconPlayFill24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { CoveredPages, PageModal } from '@/components/ui/page-modal';
import { useKeptRow } from '@/hooks/use-kept-row';
import { useT } from '@/i18n/i18n';
import { formatBytes } from '@/lib/format-bytes';
import { clipTime } from '@/lib/talk-time';
import { useVideoPlayer, type VideoPlayer } from '@/platform/media/video-player';
import { ZoomWindow } from '@/platform/views/zoom-area';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import { mediaItemSize } from '@/services/chat/codecs/media-items';
import { C, R } from '@/theme/tokens';
import { MediaTransferOverlay } from './media-transfer-overlay';
import { mediaPreviewSize } from './tiles/media-preview-size';
import { VideoCover } from './tiles/video-cover';
import { StorageSpaceDialog } from './video/storage-space-dialog';
import { useMediaVideo } from './video/use-media-video';
import { useVideoPlace, type VideoPlace } from './video/use-video-place';
import { VideoViewer } from './video/video-viewer';

interface Props {
  frame: MediaFrame;
  /** Address of the video's file on this device. */
  localUri?: string;
  onLongPress?: () => void;
  /**
   * True until the message is sent, also after a failure. The icons for playing and downloading are
   * then hidden.
   */
  transferring?: boolean;
  /** Fills the parent instead of taking the video's own size. */
  fill?: boolean;
  contentFit?: 'contain' | 'cover';
  /** Receives the file's address. If this is given, the video isn't played here. */
  onOpen?: (uri: string) => void;
  /** With each new number, this checks again whether the video is on this device. */
  recheckKey?: number;
  /** Plays the video inside its parent, as a page of a gallery. */
  asPage?: boolean;
  /** Whether this gallery page is the one on the screen. */
  active?: boolean;
  /** Whether a call came while this gallery page was on the screen. */
  interrupted?: boolean;
  place?: VideoPlace;
  onPagingLockChange?: (locked: boolean) => void;
}

/**
 * One video. If it isn't on this device, a tap downloads it. In the gallery it then plays at once,
 * elsewhere only after another tap.
 */
export const MediaVideo = (props: Props) =>
  props.onOpen ? <VideoContent {...props} /> : <PlayableVideo {...props} />;

function PlayableVideo(props: Props) {
  const player = useVideoPlayer();
  useVideoPlace(player, props.place);
  return <VideoContent {...props} player={player} />;
}

function VideoContent({ player, ...props }: Props & { player?: VideoPlayer }) {
  const { frame, localUri, asPage = false, active = true, contentFit = 'contain' } = props;
  const { onOpen, onPagingLockChange, transferring = false } = props;
  const { w, h, thumbnail, durationMs = 0 } = frame;
  const t = useT();
  const video = useMediaVideo({
    ...{ video: frame, localUri, player },
    ...{ onOpen, active, isPage: asPage, recheckKey: props.recheckKey },
  });
  const { uri, checking, loading, failed, shown, interrupt } = video;
  useKeptRow(shown && !asPage);

  // Keeps the video from playing on by itself once the call's window is made small. It would be
  // heard together with the other person.
  const isInterrupted = use(CoveredPages) || props.interrupted;
  useEffect(() => {
    if (isInterrupted) interrupt();
  }, [isInterrupted, interrupt]);

  const viewer = player && shown && (
    <VideoViewer
      {...{ player, active, onPagingLockChange }}
      width={w}
      height={h}
      autoPlay={!video.interrupted}
      ready={video.ready}
      onFirstFrame={video.onFirstFrame}
      onClose={asPage ? undefined : video.close}
      transparentBackground={asPage}
      poster={
        asPage ? undefined : (
          <VideoCover
            thumbnail={thumbnail}
            localUri={thumbnail ? undefined : uri}
            contentFit="contain"
          />
        )
      }
    />
  );
  if (asPage && viewer) return viewer;

  const box = props.fill ? styles.fill : [styles.box, mediaPreviewSize(w, h, 200, 150)];
  return (
    <View style={[box, !asPage && styles.background]}>
      {!asPage && (
        <VideoCover
          contentFit={contentFit}
          thumbnail={thumbnail}
          localUri={localUri ?? (thumbnail ? undefined : uri)}
        />
      )}
      <Pressable
        role="button"
        aria-label={t(uri ? '播放' : '下载')}
        delayLongPress={280}
        disabled={!active}
        onLongPress={props.onLongPress}
        onPress={video.open}
        style={[StyleSheet.absoluteFill, styles.centred]}
      >
        {!asPage && !transferring && uri && !loading && !failed && (
          <View style={styles.play}>
            <IconPlayFill24 color={C.white} />
          </View>
        )}
      </Pressable>
      {!asPage && durationMs > 0 && (
        <AppText raw numberOfLines={1} style={styles.duration}>
          {clipTime(Math.round(durationMs / 1000))}
        </AppText>
      )}
      {/* The download button is hidden until the app knows whether the video is on this device. */}
      {!checking && !transferring && (
        <MediaTransferOverlay
          allowPreview
          progress={loading ? video.progress : undefined}
          failed={failed}
          onRetry={video.open}
          onLongPress={props.onLongPress}
          downloadSize={uri ? undefined : formatBytes(mediaItemSize(frame))}
        />
      )}
      <StorageSpaceDialog visible={video.isStorageFull} onClose={video.dismissNotice} />
      {player && !asPage && (
        <PageModal
          aria-label="视频"
          animationType="fade"
          onRequestClose={video.close}
          statusBarTranslucent
          transparent
          visible={shown}
        >
          <ZoomWindow>{viewer}</ZoomWindow>
        </PageModal>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  box: { overflow: 'hidden' },
  fill: { height: '100%', overflow: 'hidden', width: '100%' },
  background: { backgroundColor: C.divider },
  centred: { alignItems: 'center', justifyContent: 'center' },
  play: {
    alignItems: 'center',
    backgroundColor: 'rgba(0,0,0,0.42)',
    borderRadius: R.pill,
    height: 46,
    justifyContent: 'center',
    width: 46,
  },
  duration: {
    backgroundColor: 'rgba(0,0,0,0.42)',
    borderRadius: R.pill,
    color: C.white,
    fontSize: 10,
    left: 6,
    lineHeight: 12,
    maxWidth: '60%',
    paddingHorizontal: 6,
    paddingVertical: 2,
    pointerEvents: 'none',
    position: 'absolute',
    top: 6,
  },
});
