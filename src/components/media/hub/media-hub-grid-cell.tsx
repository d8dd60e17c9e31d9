import { Pressable, StyleSheet } from 'react-native';
import { VideoCover } from '@/components/media/tiles/video-cover';
import { useImagePreview } from '@/components/media/use-image-preview';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { clipTime } from '@/lib/talk-time';
import { ImageView } from '@/platform/views/image-view';
import type { MediaHubEntry } from '@/services/chat/view/media-hub';
import { MEDIA_LABEL } from '@/services/chat/view/message-labels';
import { C, R } from '@/theme/tokens';

interface Props {
  entry: MediaHubEntry;
  onPress: () => void;
}

/** A picture or video as a square tile. */
export function GridCell({ entry, onPress }: Props) {
  const { item, msgId, index } = entry;
  const { durationMs = 0 } = item;
  const t = useT();
  const isVideo = item.mime.startsWith('video/');
  return (
    <Pressable
      role="button"
      aria-label={t(isVideo ? MEDIA_LABEL.video : MEDIA_LABEL.image)}
      onPress={onPress}
      style={styles.cell}
    >
      {isVideo ? (
        <VideoCover
          key={item.thumbnail?.sha256 ?? `${msgId}:${index}`}
          thumbnail={item.thumbnail}
        />
      ) : (
        <Picture entry={entry} />
      )}
      {durationMs > 0 && (
        <AppText raw style={styles.duration}>
          {clipTime(Math.round(durationMs / 1000))}
        </AppText>
      )}
    </Pressable>
  );
}

function Picture({ entry: { item } }: Pick<Props, 'entry'>) {
  const { uri, onError } = useImagePreview(item.thumbnail, item.ref);
  return uri && <ImageView uri={uri} onError={onError} style={StyleSheet.absoluteFill} />;
}

const styles = StyleSheet.create({
  cell: { aspectRatio: 1, backgroundColor: C.mediaPlaceholder, overflow: 'hidden' },
  duration: {
    backgroundColor: 'rgba(0,0,0,0.5)',
    borderRadius: R.pill,
    bottom: 5,
    color: C.white,
    fontSize: 10,
    lineHeight: 12,
    paddingHorizontal: 6,
    paddingVertical: 2,
    position: 'absolute',
    right: 5,
  },
});
