import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { C, R, S, T } from '@/theme/tokens';
import { HighlightedText } from './highlighted-text';

export function SearchGroupTitle({ children }: { children: ReactNode }) {
  return (
    <AppText role="heading" style={styles.groupTitle}>
      {children}
    </AppText>
  );
}

interface CardRowProps {
  isFirst: boolean;
  isLast: boolean;
  children: ReactNode;
}

/** A row of a white card. The first and the last row have round corners. */
export function SearchCardRow({ isFirst, isLast, children }: CardRowProps) {
  return (
    <View style={[styles.card, isFirst && styles.cardTop, isLast && styles.cardBottom]}>
      {!isFirst && <View style={styles.rule} />}
      {children}
    </View>
  );
}

interface RowProps {
  avatar: ReactNode;
  title: string;
  subtitle?: string;
  /** Keyword whose first occurrence in the subtitle is highlighted. */
  highlight?: string;
  /** Whether the subtitle is the name of a file. */
  isFile?: boolean;
  trailing?: string;
  onPress: () => void;
}

/**
 * One search result. Its texts are shown as they are, so callers must translate those of the app.
 */
export function GlobalSearchRow({
  avatar,
  title,
  subtitle,
  highlight,
  isFile,
  trailing,
  onPress,
}: RowProps) {
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <View style={styles.avatar}>{avatar}</View>
      <View style={styles.texts}>
        <AppText raw numberOfLines={1} style={styles.title}>
          {title}
        </AppText>
        {subtitle ? (
          <HighlightedText
            text={subtitle}
            keyword={highlight}
            isFile={isFile}
            style={styles.subtitle}
          />
        ) : null}
      </View>
      {trailing ? (
        <AppText raw numberOfLines={1} style={styles.trailing}>
          {trailing}
        </AppText>
      ) : null}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  groupTitle: { ...T.captionMedium, color: C.textSecondary, marginHorizontal: 20 },
  card: { backgroundColor: C.white, marginHorizontal: S.md, overflow: 'hidden' },
  cardTop: { borderTopLeftRadius: R.lg, borderTopRightRadius: R.lg },
  cardBottom: { borderBottomLeftRadius: R.lg, borderBottomRightRadius: R.lg },
  rule: { backgroundColor: C.divider, height: 1, marginLeft: 68 },
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 64,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  avatar: { borderRadius: R.pill, height: 40, overflow: 'hidden', width: 40 },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  title: { ...T.bodyMedium, color: C.ink },
  subtitle: { ...T.caption, color: C.textSecondary },
  trailing: { ...T.tiny, color: C.textTertiary, flexShrink: 0 },
});
