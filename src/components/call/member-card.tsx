import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconMemberAdd16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { FontFamily } from '@/theme/tokens';

interface Props {
  /** The members' rows. */
  children: ReactNode;
  addLabel: string;
  /** If this is missing, the card has no button for inviting others. */
  onAdd?: () => void;
}

/** A list of members, with a button for inviting others at its end. */
export const MemberCard = ({ children, addLabel, onAdd }: Props) => (
  <View style={styles.card}>
    {children}
    {onAdd && (
      <Pressable
        role="button"
        onPress={onAdd}
        style={({ pressed }) => [styles.add, pressed && styles.pressed]}
      >
        <View style={styles.addIcon}>
          <IconMemberAdd16 size={24} color={ConfColors.text} />
        </View>
        <AppText numberOfLines={1} style={styles.addLabel}>
          {addLabel}
        </AppText>
      </Pressable>
    )}
  </View>
);

const styles = StyleSheet.create({
  card: {
    backgroundColor: ConfColors.card,
    borderRadius: ConfMetrics.cardRadius,
    gap: ConfMetrics.rowGap,
    paddingHorizontal: ConfMetrics.cardPad,
    paddingVertical: ConfMetrics.cardPadV,
  },
  add: { alignItems: 'center', flexDirection: 'row', gap: ConfMetrics.rowAvatarGap },
  pressed: { opacity: 0.75 },
  addIcon: {
    alignItems: 'center',
    backgroundColor: ConfColors.addBg,
    borderRadius: ConfMetrics.avatar / 2,
    height: ConfMetrics.avatar,
    justifyContent: 'center',
    width: ConfMetrics.avatar,
  },
  addLabel: {
    color: ConfColors.text,
    flexShrink: 1,
    fontFamily: FontFamily.bold,
    fontSize: ConfMetrics.rowName.size,
    lineHeight: ConfMetrics.rowName.lh,
  },
});
