import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { useRouteParams } from '@/hooks/use-route-params';
import { C, S, T } from '@/theme/tokens';

/** Only links from outside the app open this page. They can name the missing feature in `title`. */
export default function ComingSoonScreen() {
  const { title, note } = useRouteParams<'title' | 'note'>();
  return (
    <Screen title={title || '功能开发中'}>
      <View style={styles.body}>
        <AppText style={styles.headline}>功能开发中</AppText>
        {note ? <AppText style={styles.note}>{note}</AppText> : null}
      </View>
    </Screen>
  );
}

const styles = StyleSheet.create({
  body: { alignItems: 'center', gap: S.sm, paddingHorizontal: S.xxl, paddingTop: 120 },
  headline: { ...T.titleSm, color: C.ink },
  note: { ...T.caption, color: C.textSecondary, textAlign: 'center' },
});
