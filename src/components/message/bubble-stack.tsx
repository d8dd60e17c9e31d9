import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { BUBBLE_MAX_W } from '@/theme/bubble-metrics';

/** The red disc with which a failed message ends. */
export const FAIL_DISC_SIZE = 16;

interface Props {
  mine: boolean;
  /** Files may take the whole row. */
  file?: boolean;
  children: ReactNode;
}

/** A bubble and what belongs below it. */
export const BubbleStack = ({ mine, file = false, children }: Props) => (
  <View style={[file ? styles.file : styles.stack, mine && styles.mine]}>{children}</View>
);

const styles = StyleSheet.create({
  stack: { alignItems: 'flex-start', maxWidth: BUBBLE_MAX_W },
  file: { alignItems: 'flex-start', flexShrink: 1, maxWidth: '100%' },
  mine: { alignItems: 'flex-end' },
});
