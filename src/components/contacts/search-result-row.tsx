import { Pressable, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import type { Did } from '@/lib/did';
import { C, S, T } from '@/theme/tokens';

interface Props {
  did: Did;
  name: string;
  /** What else tells the person apart. */
  sub?: string | null;
  avatarRef?: string;
  divider?: boolean;
  disabled?: boolean;
  onPress?: () => void;
}

/** A person whom a search or a list offers. */
export function SearchResultRow({
  did,
  name,
  sub,
  avatarRef,
  divider = true,
  disabled = false,
  onPress,
}: Props) {
  return (
    <Pressable
      role="button"
      aria-label={sub ? `${name}，${sub}` : name}
      disabled={disabled || !onPress}
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <Avatar did={did} avatarRef={avatarRef} size={44} />
      <View style={styles.texts}>
        <AppText raw numberOfLines={1} style={styles.name}>
          {name}
        </AppText>
        {sub ? (
          <AppText raw numberOfLines={1} style={styles.sub}>
            {sub}
          </AppText>
        ) : null}
      </View>
      {divider && <View style={styles.rule} />}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 68,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  name: { ...T.itemTitle, color: C.ink },
  sub: { ...T.caption, color: C.textSecondary },
  rule: {
    backgroundColor: C.divider,
    bottom: 0,
    height: 1,
    left: 72,
    position: 'absolute',
    right: 0,
  },
});
