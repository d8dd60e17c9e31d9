import { type ComponentType, useRef, useState } from 'react';
import { Animated, FlatList, Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { BuiltinAvatar } from '@/components/avatar/builtin-avatar';
import { IconCamera32, IconCloseThin20, IconPickAlbum24 } from '@/components/icons';
import type { IconProps } from '@/components/icons/glyph';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { PageLayer } from '@/components/ui/page-layer';
import { SheetGrabber } from '@/components/ui/sheet-grabber';
import { useBackPress } from '@/hooks/use-back-press';
import { useIsOpen } from '@/hooks/use-is-open';
import { usePageWidth } from '@/hooks/use-page-width';
import { useRecentPhotos } from '@/hooks/use-recent-photos';
import { useSheetDrag } from '@/hooks/use-sheet-drag';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { HAS_CAMERA_APP } from '@/platform/has-camera';
import { LISTS_PICTURES, type MediaAsset } from '@/platform/media/media-library';
import { ImageView } from '@/platform/views/image-view';
import { pickFromLibrary } from '@/services/app-lock/system-ui';
import type { ChosenPicture } from '@/services/avatar/draw-avatar';
import { C, R, S, T } from '@/theme/tokens';

const COLUMNS = 3;
const GAP = 2;
const ENTRY_AVATAR = 56;
const ENTRY_LABEL_H = 15.6;

interface Props {
  /** Selects the built-in avatar that the button "选择头像" shows as an example. */
  seed: string;
  onClose: () => void;
  onCamera: () => void;
  onChooseBuiltin: () => void;
  onPickAsset: (picture: ChosenPicture) => void;
  onNoPermission: () => void;
}

/** Asks where a new avatar should come from. The sheet stays until the caller removes it. */
export function AvatarSourceSheet(props: Props) {
  const { seed, onClose, onCamera, onChooseBuiltin, onPickAsset, onNoPermission } = props;
  const t = useT();
  const { bottom } = useSafeAreaInsets();
  const { height } = useWindowDimensions();
  const [drop] = useState(Math.round(height * 0.247));
  const { offset, head, list, onScrolled } = useSheetDrag({ drop, onClose });
  const { photos, loadMore, fileOf } = useRecentPhotos(onNoPermission);
  const side = Math.max(0, (usePageWidth() - (COLUMNS - 1) * GAP) / COLUMNS);
  const isOpen = useIsOpen();
  const tapped = useRef<MediaAsset>(undefined);
  useBackPress(true, onClose);

  /**
   * Uses the tapped photo. Some photos have to be downloaded first; if another one is tapped
   * meanwhile, only the last one counts.
   */
  async function pick(photo: MediaAsset) {
    tapped.current = photo;
    const file = await fileOf(photo);
    if (!file || !isOpen() || tapped.current !== photo) return;
    tapped.current = undefined;
    onPickAsset({ uri: file, width: photo.width });
  }

  async function pickFile() {
    const picture = await pickFromLibrary();
    if (picture) onPickAsset(picture);
  }

  function cellOf(item: Item) {
    if (item === 'camera') {
      return <DiscCell side={side} label="拍照" Icon={IconCamera32} onPress={onCamera} />;
    }
    if (item === 'file') {
      const choose = () => pickFile().catch(logFailure('[AvatarSourceSheet] 读取图片失败:'));
      return <DiscCell side={side} label="从相册中选择" Icon={IconPickAlbum24} onPress={choose} />;
    }
    if (item === 'entry') return <EntryCell side={side} seed={seed} onPress={onChooseBuiltin} />;
    return (
      <Pressable role="button" aria-label={t('图片')} onPress={() => pick(item)}>
        <ImageView uri={item.uri} style={{ height: side, width: side }} />
      </Pressable>
    );
  }

  return (
    <PageLayer opening="最近" onClose={onClose} style={styles.layer}>
      <Backdrop onPress={onClose} style={styles.scrim} />
      <Animated.View
        style={[styles.panel, { paddingBottom: bottom, transform: [{ translateY: offset }] }]}
      >
        <View {...head} style={styles.head}>
          <SheetGrabber />
          <View style={styles.bar}>
            <Pressable role="button" aria-label={t('关闭')} onPress={onClose} style={styles.close}>
              <IconCloseThin20 color={C.textSlate} />
            </Pressable>
            <AppText role="heading" style={styles.title}>
              最近
            </AppText>
          </View>
        </View>
        <View style={styles.list} {...list}>
          <FlatList<Item>
            data={[...WAYS, ...photos]}
            keyExtractor={(item) => (typeof item === 'string' ? item : item.id)}
            renderItem={({ item }) => cellOf(item)}
            numColumns={COLUMNS}
            columnWrapperStyle={styles.line}
            contentContainerStyle={[styles.grid, { paddingBottom: drop }]}
            showsVerticalScrollIndicator={false}
            scrollEventThrottle={16}
            onScroll={({ nativeEvent }) => onScrolled(nativeEvent.contentOffset.y)}
            onEndReached={loadMore}
            onEndReachedThreshold={0.6}
          />
        </View>
      </Animated.View>
    </PageLayer>
  );
}

type Way = 'camera' | 'entry' | 'file';
type Item = Way | MediaAsset;

const WAYS: readonly Way[] = [
  ...(HAS_CAMERA_APP ? (['camera'] as const) : []),
  'entry',
  ...(LISTS_PICTURES ? [] : (['file'] as const)),
];

interface CellProps {
  side: number;
  onPress: () => void;
}

interface DiscCellProps extends CellProps {
  label: string;
  Icon: ComponentType<IconProps>;
}

function DiscCell({ side, label, Icon, onPress }: DiscCellProps) {
  const t = useT();
  return (
    <Pressable
      role="button"
      aria-label={t(label)}
      onPress={onPress}
      style={[styles.camera, { height: side, width: side }]}
    >
      <View style={styles.disc}>
        <Icon size={28} color={C.white} />
      </View>
    </Pressable>
  );
}

function EntryCell({ side, seed, onPress }: CellProps & { seed: string }) {
  const free = side - ENTRY_AVATAR - S.md - ENTRY_LABEL_H;
  const inset = Math.min(28, Math.max(0, free));
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={[styles.entry, { height: side, paddingTop: inset, width: side }]}
    >
      <BuiltinAvatar seed={seed} size={ENTRY_AVATAR} />
      <AppText numberOfLines={1} style={styles.entryLabel}>
        选择头像
      </AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  layer: {
    ...StyleSheet.absoluteFill,
    justifyContent: 'flex-end',
    overflow: 'hidden',
    zIndex: 120,
  },
  scrim: { ...StyleSheet.absoluteFill, backgroundColor: 'rgba(0, 0, 0, 0.5)' },
  panel: {
    backgroundColor: C.white,
    borderTopLeftRadius: R.xxl,
    borderTopRightRadius: R.xxl,
    height: '90.7%',
    overflow: 'hidden',
  },
  /** The head can't be selected, because dragging the sheet with a mouse would select its text. */
  head: { paddingTop: S.sm, userSelect: 'none' },
  bar: { alignItems: 'center', height: 76, justifyContent: 'center' },
  close: {
    alignItems: 'center',
    backgroundColor: C.bgPage,
    borderRadius: R.pill,
    height: 44,
    justifyContent: 'center',
    left: S.lg,
    position: 'absolute',
    width: 44,
  },
  title: { ...T.itemTitle, color: C.ink },
  list: { flex: 1 },
  grid: { gap: GAP },
  line: { gap: GAP },
  camera: { alignItems: 'center', backgroundColor: C.bgPage, justifyContent: 'center' },
  disc: {
    alignItems: 'center',
    backgroundColor: C.surfaceDeep,
    borderRadius: R.pill,
    height: 64,
    justifyContent: 'center',
    width: 64,
  },
  entry: { alignItems: 'center', backgroundColor: C.inkAccent },
  entryLabel: {
    color: C.white,
    fontSize: 13,
    lineHeight: ENTRY_LABEL_H,
    marginTop: S.md,
    paddingHorizontal: S.xs,
  },
});
