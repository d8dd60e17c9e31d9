import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconCameraOutline32 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  label: string;
  /** Moves the camera badge to the left, for an avatar that already has a badge at its right. */
  isBadgeLeft?: boolean;
  /** Whether a new avatar is being saved. */
  isBusy?: boolean;
  onPress: () => void;
  children: ReactNode;
}

/** An avatar that the user can press to change it. */
export const AvatarButton = ({
  label,
  isBadgeLeft = false,
  isBusy = false,
  onPress,
  children,
}: Props) => (
  <Pressable
    role="button"
    aria-busy={isBusy}
    disabled={isBusy}
    onPress={onPress}
    style={styles.button}
  >
    <View>
      {children}
      <View style={[styles.badge, isBadgeLeft ? styles.left : styles.right]}>
        <IconCameraOutline32 size={18} color={C.white} />
      </View>
    </View>
    <AppText style={styles.label}>{label}</AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  button: { alignItems: 'center', alignSelf: 'center', gap: S.md, marginTop: S.sm },
  badge: {
    alignItems: 'center',
    backgroundColor: C.inkAccent,
    borderColor: C.bgPage,
    borderRadius: R.pill,
    borderWidth: 2,
    bottom: 0,
    height: 32,
    justifyContent: 'center',
    position: 'absolute',
    width: 32,
  },
  left: { left: 0 },
  right: { right: 0 },
  label: { ...T.bodyMedium, color: C.inkAccent },
});
