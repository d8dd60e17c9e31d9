import { Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { formatFileNameForDisplay } from '@/components/file-preview/file-name-display';
import { FileNameText } from '@/components/file-preview/file-name-text';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { C, R, S, T } from '@/theme/tokens';
import { formatArchiveSize } from './archive-size';
import type { ZipFolderItem } from './zip-preview-rules';

const BADGE_SIDE = 44;

/** Distance from the row's edge to the name, in points. */
export const ROW_TEXT_START = S.lg + BADGE_SIDE + S.md;

/** Height of both lines of text. */
const TEXT_HEIGHT = T.bodyMedium.lineHeight + S.xxs + T.caption.lineHeight;

/** All rows have the same height, so that a long list can start at any row. */
export function useRowHeight(): number {
  const { fontScale } = useWindowDimensions();
  return Math.max(BADGE_SIDE, TEXT_HEIGHT * fontScale) + 2 * S.md;
}

interface Props {
  item: ZipFolderItem;
  height: number;
  onPress: () => void;
}

export function ArchiveRow({ item, height, onPress }: Props) {
  const t = useT();
  const { name, isDirectory, childCount, size } = item;
  return (
    <Pressable
      role="button"
      aria-label={formatFileNameForDisplay(name)}
      onPress={onPress}
      style={({ pressed }) => [styles.row, { height }, pressed && styles.pressed]}
    >
      <View aria-hidden style={[styles.badge, isDirectory && styles.folderBadge]}>
        <AppText
          raw
          numberOfLines={1}
          style={[styles.badgeText, isDirectory && styles.folderBadgeText]}
        >
          {isDirectory ? 'DIR' : kindOf(name)}
        </AppText>
      </View>
      <View style={styles.texts}>
        <FileNameText name={name} style={styles.name} />
        <AppText raw numberOfLines={1} style={styles.details}>
          {isDirectory ? t('{count} 项', { count: childCount }) : formatArchiveSize(size)}
        </AppText>
      </View>
    </Pressable>
  );
}

/** The file's extension, shortened to four letters. */
function kindOf(name: string): string {
  const ending = name.slice(name.lastIndexOf('.') + 1);
  if (!ending || formatFileNameForDisplay(ending) !== ending) return 'FILE';
  return [...ending.toUpperCase()].slice(0, 4).join('');
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  badge: {
    alignItems: 'center',
    backgroundColor: C.inkAccent,
    borderRadius: R.sm,
    height: BADGE_SIDE,
    justifyContent: 'center',
    width: BADGE_SIDE,
  },
  folderBadge: { backgroundColor: C.surfaceLilac },
  badgeText: { ...T.labelMedium, color: C.white },
  folderBadgeText: { color: C.inkAccent },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  name: { ...T.bodyMedium, color: C.ink },
  details: { ...T.caption, color: C.textSecondary },
});
