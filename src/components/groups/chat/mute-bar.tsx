import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconLock16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { GlassSurface } from '@/components/ui/glass-surface';
import { C, Glass, S } from '@/theme/tokens';

interface Props {
  text: string;
  showIcon?: boolean;
}

/**
 * Replaces the text field and says why the user can't write: they are muted, or no longer a member.
 */
export function MuteBar({ text, showIcon = true }: Props) {
  const { bottom } = useSafeAreaInsets();
  return (
    <GlassSurface
      {...Glass.chatInputBarGroup}
      style={[styles.bar, { paddingBottom: Math.max(23, bottom) }]}
    >
      <View style={styles.pill}>
        {showIcon && <IconLock16 color={C.textSecondary} />}
        <AppText numberOfLines={2} style={styles.text}>
          {text}
        </AppText>
      </View>
    </GlassSurface>
  );
}

const styles = StyleSheet.create({
  bar: { paddingHorizontal: S.md, paddingTop: 19 },
  pill: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: 23,
    flexDirection: 'row',
    gap: 6,
    height: 46,
    justifyContent: 'center',
    paddingHorizontal: S.lg,
  },
  text: {
    color: C.textSecondary,
    flexShrink: 1,
    fontSize: 15,
    lineHeight: 18,
    textAlign: 'center',
  },
});
