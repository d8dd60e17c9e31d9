import { Pressable, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { IconPickCheck12 } from '@/components/icons';
import { TwoLines } from '@/components/ui/two-lines';
import type { Did } from '@/lib/did';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  did: Did;
  name: string;
  /** Translated, if it isn't a DID. */
  sub: string;
  subColor?: string;
  avatarRef?: string;
  selected: boolean;
  onPress: () => void;
}

/** Somebody who can be ticked. */
export function PickRow({
  did,
  name,
  sub,
  subColor = C.textSecondary,
  avatarRef,
  selected,
  onPress,
}: Props) {
  return (
    <Pressable
      role="checkbox"
      aria-label={name}
      aria-checked={selected}
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <View style={[styles.tick, selected && styles.ticked]}>
        {selected && <IconPickCheck12 color={C.white} />}
      </View>
      <Avatar did={did} avatarRef={avatarRef} size={48} />
      <TwoLines
        title={name}
        sub={sub}
        titleStyle={styles.name}
        subStyle={[styles.sub, { color: subColor }]}
        style={styles.texts}
      />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 80,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.surfaceLilacSoft },
  tick: {
    alignItems: 'center',
    borderColor: C.switchOff,
    borderRadius: R.pill,
    borderWidth: 1.5,
    height: 24,
    justifyContent: 'center',
    width: 24,
  },
  ticked: { backgroundColor: C.inkAccent, borderColor: C.inkAccent },
  texts: { gap: S.xs },
  name: { ...T.itemTitle, color: C.ink },
  sub: T.caption,
});
