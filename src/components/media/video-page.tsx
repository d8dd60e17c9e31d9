import { StyleSheet, View } from 'react-native';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import type { RenderPageArgs } from './image-viewer';
import { MediaVideo } from './media-video';
import { VideoCover } from './tiles/video-cover';
import type { VideoPlace } from './video/use-video-place';

interface Props {
  item: MediaItem;
  /** Address of the video's file on this device. */
  localUri?: string;
  view: RenderPageArgs;
  /**
   * Whether a call has interrupted the gallery. This and `place` only concern the page that is on
   * the screen.
   */
  interrupted: boolean;
  place: VideoPlace;
}

/**
 * One video of the gallery. Only pages near the one on the screen have a player, because phones
 * allow few of them.
 */
export const VideoPage = ({ item, localUri, view, interrupted, place }: Props) => (
  <View style={[styles.page, { height: view.height, width: view.width }]}>
    <View style={styles.cover}>
      <VideoCover
        thumbnail={item.thumbnail}
        contentFit="contain"
        localUri={item.thumbnail ? undefined : localUri}
      />
    </View>
    {view.nearby && (
      <MediaVideo
        frame={{ ...item, mediaType: 'video' }}
        fill
        asPage
        active={view.active}
        interrupted={view.active && interrupted}
        place={view.active ? place : undefined}
        localUri={localUri}
        onPagingLockChange={view.active ? view.onPagingLockChange : undefined}
      />
    )}
  </View>
);

const styles = StyleSheet.create({
  page: { backgroundColor: '#000000' },
  cover: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
});
