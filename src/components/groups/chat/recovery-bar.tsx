import { StyleSheet, View } from 'react-native';
import { IconRefresh16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { C, S } from '@/theme/tokens';

/** A notice above the text field while the app waits for the group's keys. */
export const RecoveryBar = () => (
  <View style={styles.bar}>
    <IconRefresh16 color={C.textSecondary} />
    <AppText numberOfLines={1} style={styles.text}>
      群聊恢复中,暂不能发送…
    </AppText>
  </View>
);

const styles = StyleSheet.create({
  bar: {
    alignItems: 'center',
    alignSelf: 'center',
    backgroundColor: C.white,
    borderRadius: 16,
    flexDirection: 'row',
    gap: S.sm,
    height: 32,
    marginBottom: S.xs,
    maxWidth: '90%',
    paddingHorizontal: S.md,
  },
  text: { color: C.textSecondary, flexShrink: 1, fontSize: 13, lineHeight: 15.6 },
});
