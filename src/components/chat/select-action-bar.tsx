import type { ComponentType } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconForward24, IconTrash24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { GlassSurface } from '@/components/ui/glass-surface';
import { C, Glass, S } from '@/theme/tokens';

interface Props {
  /** The number of selected messages. */
  count: number;
  bottomInset: number;
  onDelete: () => void;
  onForward?: () => void;
  /** Whether the bar lies on top of its parent's lower end. */
  absolute?: boolean;
}

/** Replaces the composer while the user selects messages. */
export function SelectActionBar({ count, bottomInset, onDelete, onForward, absolute }: Props) {
  const disabled = count === 0;
  return (
    <GlassSurface
      {...Glass.chatHeaderDirect}
      style={[styles.bar, { paddingBottom: S.sm + bottomInset }, absolute && styles.absolute]}
    >
      <View style={styles.line} />
      <Action
        icon={IconTrash24}
        label="删除"
        color={C.danger}
        disabled={disabled}
        onPress={onDelete}
      />
      {onForward && (
        <Action
          icon={IconForward24}
          label="转发"
          color={C.inkAccent}
          disabled={disabled}
          onPress={onForward}
        />
      )}
    </GlassSurface>
  );
}

interface ActionProps {
  icon: ComponentType<{ size?: number; color?: string }>;
  label: string;
  color: string;
  disabled: boolean;
  onPress: () => void;
}

function Action({ icon: Icon, label, color, disabled, onPress }: ActionProps) {
  const shown = disabled ? C.textTertiary : color;
  return (
    <Pressable disabled={disabled} onPress={onPress} role="button" style={styles.action}>
      <Icon size={24} color={shown} />
      <AppText style={[styles.label, { color: shown }]}>{label}</AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  bar: { flexDirection: 'row', paddingHorizontal: S.sm, paddingTop: S.sm },
  absolute: { bottom: 0, left: 0, position: 'absolute', right: 0 },
  line: { backgroundColor: C.divider, height: 1, left: 0, position: 'absolute', right: 0, top: 0 },
  action: { alignItems: 'center', flex: 1, gap: S.xs },
  label: { fontSize: 11, lineHeight: 13.2 },
});
