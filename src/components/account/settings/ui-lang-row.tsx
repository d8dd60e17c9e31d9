import { Pressable, StyleSheet } from 'react-native';
import { IconCheck20 } from '@/components/icons';
import { TwoLines } from '@/components/ui/two-lines';
import { C, S, T } from '@/theme/tokens';

interface Props {
  /**
   * The language's name in the language itself, such as "Deutsch", or the translated text for the
   * choice of the phone's language.
   */
  native: string;
  secondary: string;
  on: boolean;
  alwaysMedium?: boolean;
  last?: boolean;
  /** Draws the row paler, because the language has to be downloaded before it can be used. */
  dim?: boolean;
  onPress: () => void;
}

export function UiLangRow({ native, secondary, on, alwaysMedium, last, dim, onPress }: Props) {
  const isMedium = on || alwaysMedium;
  return (
    <Pressable
      role="radio"
      aria-checked={on}
      onPress={onPress}
      style={({ pressed }) => [styles.row, !last && styles.ruled, pressed && styles.pressed]}
    >
      <TwoLines
        title={native}
        sub={secondary}
        titleStyle={[isMedium ? T.bodyMedium : T.body, dim ? styles.dim : styles.native]}
        subStyle={styles.secondary}
      />
      {on && <IconCheck20 color={C.inkAccent} />}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    marginHorizontal: S.lg,
    minHeight: 58,
    paddingVertical: S.sm,
  },
  ruled: { borderBottomColor: C.divider, borderBottomWidth: StyleSheet.hairlineWidth },
  pressed: { opacity: 0.6 },
  native: { color: C.ink },
  dim: { color: C.textSecondary },
  secondary: { ...T.tiny, color: C.textSecondary },
});
