import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { C, T } from '@/theme/tokens';

/** Only links from outside the app open this page. */
export default function ComingSoonScreen() {
  return (
    <Screen title="功能开发中">
      <View style={styles.body}>
        <AppText style={styles.headline}>功能开发中</AppText>
      </View>
    </Screen>
  );
}

const styles = StyleSheet.create({
  body: { alignItems: 'center', paddingTop: 120 },
  headline: { ...T.titleSm, color: C.ink },
});
