import { useEffect } from 'react';
import { StyleSheet } from 'react-native';
import { useLasting } from '@/lib/use-lasting';
import { useVideoPlayer, VideoView } from '@/platform/media/video-player';
import { usePreviewSession } from './preview-session-provider';
import { warnPreview } from './preview-warning';
import type { ViewerProps } from './viewer-props';

/** Plays a file with the system's controls, once somebody presses play. */
export function LocalVideoPreview({ uri, onError }: Pick<ViewerProps, 'uri' | 'onError'>) {
  const session = usePreviewSession();
  const player = useVideoPlayer();
  const lasting = useLasting({ onError });

  useEffect(() => {
    let isOver = false;
    // The player tells it in both ways, or in one.
    const fail = (error: unknown) => {
      if (isOver) return;
      isOver = true;
      warnPreview('file-preview video failed', 'ERR_VIDEO_PREVIEW')(error);
      lasting.onError('ERR_VIDEO_PREVIEW');
    };
    const stopHearing = player.on('error', fail);
    player.load(uri).catch(fail);
    return () => {
      isOver = true;
      stopHearing();
    };
  }, [player, uri, lasting]);

  useEffect(() => {
    let isCurrent = true;
    // The player itself goes with this component.
    const owned = session?.own({ cancel: () => isCurrent && player.pause(), dispose: () => {} });
    return () => {
      isCurrent = false;
      void owned?.release();
    };
  }, [session, player]);

  return <VideoView player={player} controls style={styles.area} />;
}

const styles = StyleSheet.create({ area: { flex: 1 } });
