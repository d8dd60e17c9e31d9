import { StyleSheet, View } from 'react-native';
import { IconChevronLeft24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { C, R, S, T } from '@/theme/tokens';

/**
 * A small picture of a chat, in which nothing can be pressed. It is the same for every theme,
 * because the app has only one set of colours.
 */
export const AppearancePreview = () => (
  <View style={styles.panel}>
    <View style={styles.bar}>
      <IconChevronLeft24 size={20} color={C.ink} />
      <View style={styles.avatar} />
      <View>
        <AppText numberOfLines={1} style={styles.name}>
          林晓
        </AppText>
        <AppText style={styles.online}>在线</AppText>
      </View>
    </View>
    <View style={[styles.bubble, styles.theirs]}>
      <AppText style={styles.text}>新版界面出了吗?</AppText>
    </View>
    <View style={[styles.bubble, styles.mine]}>
      <AppText style={styles.text}>出了，浅色好看多了</AppText>
    </View>
    <View style={styles.input}>
      <AppText numberOfLines={1} style={styles.hint}>
        发送消息…
      </AppText>
    </View>
  </View>
);

const styles = StyleSheet.create({
  panel: {
    backgroundColor: C.bgPage,
    borderColor: C.borderStrong,
    borderRadius: 22,
    borderWidth: 1,
    height: 340,
    overflow: 'hidden',
    pointerEvents: 'none',
  },
  bar: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderBottomColor: C.divider,
    borderBottomWidth: StyleSheet.hairlineWidth,
    flexDirection: 'row',
    gap: S.sm,
    height: 52,
    paddingHorizontal: S.md,
  },
  avatar: { backgroundColor: C.surfaceLilac, borderRadius: R.pill, height: 30, width: 30 },
  name: { ...T.bodyMedium, color: C.ink, lineHeight: 20 },
  online: { ...T.label, color: C.callAccept },
  bubble: {
    alignSelf: 'flex-start',
    borderRadius: R.lg,
    paddingHorizontal: S.md,
    paddingVertical: 10,
  },
  theirs: { backgroundColor: C.white, borderBottomLeftRadius: 6, marginLeft: S.lg, marginTop: 24 },
  mine: {
    backgroundColor: C.surfaceLilac,
    borderBottomRightRadius: 6,
    marginLeft: 75,
    marginRight: S.lg,
    marginTop: 10,
  },
  text: { ...T.body, color: C.ink, lineHeight: 20 },
  input: {
    backgroundColor: C.dividerAlt,
    borderRadius: 20,
    bottom: S.lg,
    height: 40,
    justifyContent: 'center',
    left: S.lg,
    paddingHorizontal: S.lg,
    position: 'absolute',
    right: S.lg,
  },
  hint: { ...T.body, color: C.textTertiary },
});
