import { FlatList, Pressable, StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { useBackPress } from '@/hooks/use-back-press';
import type { AlbumListEntry } from '@/services/chat/album/album-order';
import { BUBBLE_SHADOW_THEIRS } from '@/theme/bubble-metrics';
import { C, R, S } from '@/theme/tokens';
import { AlbumThumb } from './album-thumb';

const ROW_H = 70;
const THUMB = 31;

interface Props {
  albums: readonly AlbumListEntry[];
  onChoose: (album: AlbumListEntry) => void;
  onClose: () => void;
}

/** The list of the phone's albums, which opens below the sheet's title. */
export function AlbumMenu({ albums, onChoose, onClose }: Props) {
  useBackPress(true, onClose);
  return (
    <>
      <Backdrop onPress={onClose} style={StyleSheet.absoluteFill} />
      <View style={styles.menu}>
        <FlatList
          data={albums}
          keyExtractor={({ id, kind }) => id ?? kind}
          renderItem={({ item }) => <AlbumRow album={item} onPress={() => onChoose(item)} />}
        />
      </View>
    </>
  );
}

const AlbumRow = ({ album, onPress }: { album: AlbumListEntry; onPress: () => void }) => (
  <Pressable
    onPress={onPress}
    role="button"
    style={({ pressed }) => [styles.row, pressed && styles.pressed]}
  >
    <View style={styles.texts}>
      <AppText raw={album.kind === 'album'} numberOfLines={1} style={styles.title}>
        {album.title}
      </AppText>
      <AppText raw style={styles.count}>
        {String(album.count)}
      </AppText>
    </View>
    {album.cover && (
      <AlbumThumb
        uri={album.cover.uri}
        isVideo={album.cover.isVideo}
        modificationTime={album.cover.time}
        style={styles.thumb}
      />
    )}
  </Pressable>
);

const styles = StyleSheet.create({
  menu: {
    alignSelf: 'center',
    backgroundColor: C.white,
    borderRadius: R.lg,
    boxShadow: BUBBLE_SHADOW_THEIRS,
    maxHeight: 420,
    overflow: 'hidden',
    position: 'absolute',
    top: 76,
    width: 242,
  },
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: ROW_H,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.conversationSelected },
  texts: { flex: 1, gap: S.xs, minWidth: 0 },
  title: { color: C.ink, fontSize: 15, fontWeight: '500', lineHeight: 18 },
  count: { color: C.textSecondary, fontSize: 13, lineHeight: 15.6 },
  thumb: { borderRadius: R.xs, height: THUMB, width: THUMB },
});
