import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { BUBBLE_SHADOW_THEIRS, STREAM_PAD_H } from '@/theme/bubble-metrics';
import { C, R, S } from '@/theme/tokens';

interface Props {
  mine: boolean;
  /** The person or group that the card is about. */
  head: ReactNode;
  /** The card's button, or a note in its place. */
  children: ReactNode;
}

/** A message drawn as a white card instead of a bubble. */
export const MessageCard = ({ mine, head, children }: Props) => (
  <View style={[styles.row, mine && styles.rowMine]}>
    <View style={styles.card}>
      {head}
      <View style={styles.divider} />
      {children}
    </View>
  </View>
);

const styles = StyleSheet.create({
  row: { alignItems: 'flex-start', paddingHorizontal: STREAM_PAD_H },
  rowMine: { alignItems: 'flex-end' },
  card: {
    backgroundColor: C.white,
    borderRadius: R.lg,
    boxShadow: BUBBLE_SHADOW_THEIRS,
    gap: S.md,
    padding: S.md,
    width: 248,
  },
  divider: { backgroundColor: C.divider, height: 1 },
});
