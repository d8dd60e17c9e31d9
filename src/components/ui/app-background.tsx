import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { C } from '@/theme/tokens';

/** Fills its parent with the colour of the pages. */
export function AppBackground({ children }: { children: ReactNode }) {
  return <View style={styles.page}>{children}</View>;
}

const styles = StyleSheet.create({ page: { backgroundColor: C.bgPage, flex: 1 } });
