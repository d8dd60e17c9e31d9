import { Pressable } from '@/platform/views/pressable';
import { C, S, T } from '@/theme/tokens';
import { AppText } from './app-text';

interface Props {
  label: string;
  onPress: () => void;
  disabled?: boolean;
  color?: string;
}

/** A button that is only a word, such as "取消" in a page's navigation bar. */
export function TextButton({ label, onPress, disabled = false, color = C.inkAccent }: Props) {
  return (
    <Pressable
      role="button"
      disabled={disabled}
      hitSlop={S.md}
      onPress={onPress}
      style={({ pressed }) => ({ opacity: disabled ? 0.4 : pressed ? 0.6 : 1 })}
    >
      <AppText numberOfLines={1} style={[T.body, { color }]}>
        {label}
      </AppText>
    </Pressable>
  );
}
