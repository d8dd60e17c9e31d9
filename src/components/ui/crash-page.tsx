import type { ErrorBoundaryProps } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { S } from '@/theme/tokens';
import { AppBackground } from './app-background';
import { EmptyStateBlock } from './empty-state-block';
import { PrimaryButton } from './primary-button';

/** Replaces all pages when one of them can't be drawn. */
export const CrashPage = ({ retry }: Pick<ErrorBoundaryProps, 'retry'>) => (
  <AppBackground>
    <View role="alert" style={styles.page}>
      <EmptyStateBlock title="操作失败，请重试" />
      <PrimaryButton label="重试" onPress={() => void retry()} />
    </View>
  </AppBackground>
);

const styles = StyleSheet.create({ page: { flex: 1, padding: S.lg } });
