import { StyleSheet, View } from 'react-native';
import { MediaVideo } from '@/components/media/media-video';
import type { DecryptedMediaState } from '@/components/media/use-decrypted-media';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import { C } from '@/theme/tokens';
import { MediaImageTile } from './media-image-tile';

interface Props {
  item: MediaItem;
  contentFit: 'contain' | 'cover';
  localUri?: string;
  onOpen: (uri: string) => void;
  onLongPress?: () => void;
  transferring: boolean;
  sharedDownload?: Pick<DecryptedMediaState, 'uri' | 'onError'>;
  /** With each new number, the tile checks again whether the item is on this device. */
  recheckKey: number;
}

/** One picture or video of an album. It fills its cell. */
export const AlbumTile = ({ item, ...tile }: Props) =>
  item.mime.startsWith('video/') ? (
    <MediaVideo
      frame={{ ...item, mediaType: 'video' }}
      fill
      contentFit={tile.contentFit}
      localUri={tile.localUri}
      onLongPress={tile.onLongPress}
      onOpen={tile.onOpen}
      transferring={tile.transferring}
      recheckKey={tile.recheckKey}
    />
  ) : (
    <View style={styles.cell}>
      <MediaImageTile item={item} {...tile} />
    </View>
  );

const styles = StyleSheet.create({
  cell: { ...StyleSheet.absoluteFill, backgroundColor: C.divider, overflow: 'hidden' },
});
