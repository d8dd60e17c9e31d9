import { useEffect } from 'react';
import { StyleSheet } from 'react-native';
import { useVideoPlace, type VideoPlace } from '@/components/media/video/use-video-place';
import { useLasting } from '@/lib/use-lasting';
import { PLAYS_BY_NAME, useVideoPlayer, VideoView } from '@/platform/media/video-player';
import { fileSystem } from '@/platform/storage/file-system';
import { createPreviewFolders } from './preview-folders';
import { usePreviewSession } from './preview-session-provider';
import { warnPreview } from './preview-warning';
import type { ViewerProps } from './viewer-props';

const folders = createPreviewFolders('video-preview-v1');

interface Props extends Pick<ViewerProps, 'uri' | 'onError'>, Partial<Pick<ViewerProps, 'name'>> {
  place?: VideoPlace;
}

/** Shows a video with the system's player controls. It starts only when the user presses play. */
export function LocalVideoPreview({ uri, name = '', place, onError }: Props) {
  const session = usePreviewSession();
  const player = useVideoPlayer();
  useVideoPlace(player, place);
  const lasting = useLasting({ onError });

  useEffect(() => {
    let isOver = false;
    // The player may report one failure twice, so only the first report counts.
    const fail = (error: unknown) => {
      if (isOver) return;
      isOver = true;
      warnPreview('file-preview video failed', 'ERR_VIDEO_PREVIEW')(error);
      lasting.onError('ERR_VIDEO_PREVIEW');
    };
    const stopHearing = player.on('error', fail);
    let folder: string | undefined;
    const load = async () => {
      if (!PLAYS_BY_NAME) return player.load(uri);
      // An iPhone's player needs a name with a video's extension, which received files don't have.
      // So the file is copied to such a name, which takes no extra space on iPhones.
      folder = folders.make();
      const named = `${folder}video${/\.(mov|m4v)$/i.exec(name)?.[0] ?? '.mp4'}`;
      await fileSystem.copy(uri, named);
      if (!isOver) await player.load(named);
    };
    load().catch(fail);
    return () => {
      isOver = true;
      stopHearing();
      if (folder) folders.remove(folder);
    };
  }, [player, uri, name, lasting]);

  useEffect(() => {
    let isCurrent = true;
    // When the preview closes, its session only stops the playback. The player itself is freed
    // together with this component.
    const owned = session?.own({ cancel: () => isCurrent && player.pause(), dispose: () => {} });
    return () => {
      isCurrent = false;
      void owned?.release();
    };
  }, [session, player]);

  return <VideoView player={player} controls style={styles.area} />;
}

const styles = StyleSheet.create({ area: { flex: 1 } });
