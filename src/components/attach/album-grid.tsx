import { type ComponentType, memo } from 'react';
import { FlatList, Pressable, StyleSheet, View } from 'react-native';
import { IconCamera32, IconPickAlbum24, IconPickCheck12 } from '@/components/icons';
import type { IconProps } from '@/components/icons/glyph';
import { AppText } from '@/components/ui/app-text';
import { Spinner } from '@/components/ui/spinner';
import { usePageWidth } from '@/hooks/use-page-width';
import { useT } from '@/i18n/i18n';
import { clipTime } from '@/lib/talk-time';
import { HAS_CAMERA_APP } from '@/platform/has-camera';
import { LISTS_PICTURES, type MediaAsset } from '@/platform/media/media-library';
import { ALBUM_MAX } from '@/services/chat/codecs/media-limits';
import { C, R } from '@/theme/tokens';
import { AlbumThumb } from './album-thumb';

const COLUMNS = 3;
const MARGIN = 1;

type Item = 'camera' | 'choose' | MediaAsset;

/**
 * Browsers can't list the user's pictures, so the grid there also has a button for choosing files.
 */
const WAYS: readonly Item[] = [
  ...(HAS_CAMERA_APP ? (['camera'] as const) : []),
  ...(LISTS_PICTURES ? [] : (['choose'] as const)),
];

interface Props {
  assets: readonly MediaAsset[];
  picked: readonly MediaAsset[];
  isLoading: boolean;
  bottomPadding: number;
  onCamera: () => void;
  onChoose: () => void;
  onToggle: (asset: MediaAsset) => void;
  onEndReached: () => void;
  onScrolled: (y: number) => void;
}

export function AlbumGrid({ assets, picked, isLoading, ...props }: Props) {
  const side = (usePageWidth() - 2 * MARGIN * COLUMNS) / COLUMNS;
  const row = side + 2 * MARGIN;
  const isFull = picked.length >= ALBUM_MAX;

  function cellOf(item: Item) {
    if (item === 'camera') {
      return <WayCell side={side} label="拍照" Icon={IconCamera32} onPress={props.onCamera} />;
    }
    if (item === 'choose') {
      const { onChoose } = props;
      return <WayCell side={side} label="从相册中选择" Icon={IconPickAlbum24} onPress={onChoose} />;
    }
    const index = picked.findIndex(({ id }) => id === item.id);
    return (
      <AssetCell asset={item} index={index} full={isFull} side={side} onToggle={props.onToggle} />
    );
  }

  return (
    <FlatList<Item>
      data={[...WAYS, ...assets]}
      extraData={picked}
      keyExtractor={(item) => (typeof item === 'string' ? item : item.id)}
      renderItem={({ item }) => cellOf(item)}
      numColumns={COLUMNS}
      getItemLayout={(_, index) => ({ index, length: row, offset: index * row })}
      contentContainerStyle={{ paddingBottom: props.bottomPadding }}
      showsVerticalScrollIndicator={false}
      initialNumToRender={6}
      maxToRenderPerBatch={4}
      windowSize={5}
      scrollEventThrottle={32}
      onScroll={({ nativeEvent }) => props.onScrolled(nativeEvent.contentOffset.y)}
      onEndReached={props.onEndReached}
      onEndReachedThreshold={0.6}
      ListFooterComponent={isLoading && assets.length > 0 ? <Spinner /> : null}
    />
  );
}

interface WayProps {
  side: number;
  label: string;
  Icon: ComponentType<IconProps>;
  onPress: () => void;
}

function WayCell({ side, label, Icon, onPress }: WayProps) {
  const t = useT();
  return (
    <Pressable
      aria-label={t(label)}
      onPress={onPress}
      role="button"
      style={[styles.cell, styles.way, { height: side, width: side }]}
    >
      <View style={styles.disc}>
        <Icon size={28} color={C.white} />
      </View>
    </Pressable>
  );
}

interface AssetProps {
  asset: MediaAsset;
  /** The item's place among those picked, or -1. */
  index: number;
  /** Whether the limit is reached, so that no further item can be picked. */
  full: boolean;
  side: number;
  onToggle: (asset: MediaAsset) => void;
}

const AssetCell = memo(({ asset, index, full, side, onToggle }: AssetProps) => {
  const t = useT();
  const isVideo = asset.mediaType === 'video';
  const isPicked = index >= 0;
  const isSelectable = isPicked || !full;
  return (
    <Pressable
      aria-checked={isPicked}
      aria-label={t(isVideo ? '视频' : '图片')}
      disabled={!isSelectable}
      onPress={() => onToggle(asset)}
      role="checkbox"
      style={[styles.cell, { height: side, width: side }]}
    >
      <AlbumThumb
        uri={asset.uri}
        isVideo={isVideo}
        modificationTime={asset.modificationTime}
        style={StyleSheet.absoluteFill}
      />
      {isSelectable && (
        <View style={[styles.check, isPicked && styles.checked]}>
          {isPicked && <IconPickCheck12 color={C.white} />}
        </View>
      )}
      {isVideo && asset.duration > 0 && (
        <AppText raw style={styles.duration}>
          {clipTime(Math.round(asset.duration))}
        </AppText>
      )}
    </Pressable>
  );
});

const styles = StyleSheet.create({
  cell: { margin: MARGIN, overflow: 'hidden' },
  way: { alignItems: 'center', backgroundColor: C.bgPage, justifyContent: 'center' },
  disc: {
    alignItems: 'center',
    backgroundColor: C.surfaceDeep,
    borderRadius: R.pill,
    height: 64,
    justifyContent: 'center',
    width: 64,
  },
  check: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderColor: C.switchOff,
    borderRadius: 11,
    borderWidth: 1.5,
    height: 22,
    justifyContent: 'center',
    position: 'absolute',
    right: 6,
    top: 6,
    width: 22,
  },
  checked: { backgroundColor: C.inkAccent, borderColor: C.inkAccent },
  duration: {
    backgroundColor: 'rgba(0, 0, 0, 0.45)',
    borderRadius: R.sm,
    bottom: 6,
    color: C.white,
    fontSize: 11,
    left: 6,
    lineHeight: 14,
    overflow: 'hidden',
    paddingHorizontal: 5,
    paddingVertical: 1,
    position: 'absolute',
  },
});
