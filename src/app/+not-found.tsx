import { StyleSheet, View } from 'react-native';
import { EmptyStateBlock } from '@/components/ui/empty-state-block';
import { PrimaryButton } from '@/components/ui/primary-button';
import { Screen } from '@/components/ui/screen';
import { goHome } from '@/navigation/go-root';
import { S } from '@/theme/tokens';

/** Shown for an address that belongs to no screen. */
export default function NotFoundScreen() {
  return (
    <Screen title="" edges={['top', 'bottom']}>
      <EmptyStateBlock title="页面不存在" />
      <View style={styles.foot}>
        <PrimaryButton label="返回首页" onPress={() => goHome()} />
      </View>
    </Screen>
  );
}

const styles = StyleSheet.create({ foot: { padding: S.lg } });
