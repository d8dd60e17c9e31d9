import { type ReactNode, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconCloseThin20, IconPersonAdd22, IconScan20 } from '@/components/icons';
import {
  AnimatedBottomSheet,
  type AnimatedBottomSheetHandle,
} from '@/components/ui/animated-bottom-sheet';
import { AppText } from '@/components/ui/app-text';
import { Spinner } from '@/components/ui/spinner';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  onCreate: () => Promise<void>;
  onSignIn: () => Promise<void>;
  onClose: () => void;
}

export function AddIdentitySheet({ onCreate, onSignIn, onClose }: Props) {
  const t = useT();
  const { bottom } = useSafeAreaInsets();
  const sheet = useRef<AnimatedBottomSheetHandle>(null);
  const close = () => sheet.current?.dismiss();
  return (
    <AnimatedBottomSheet
      ref={sheet}
      visible
      aria-label="添加身份"
      backdropColor="rgba(8, 11, 20, 0.5)"
      statusBarTranslucent
      onBackdropPress={close}
      onRequestClose={close}
      onDismissed={onClose}
      panelStyle={[styles.panel, { paddingBottom: bottom + S.lg }]}
    >
      <View style={styles.head}>
        <Pressable
          role="button"
          aria-label={t('关闭')}
          hitSlop={S.md}
          onPress={close}
          style={styles.close}
        >
          <IconCloseThin20 color={C.textSlate} />
        </Pressable>
        <AppText role="heading" style={styles.title}>
          添加身份
        </AppText>
      </View>
      <SheetRow
        icon={<IconPersonAdd22 color={C.inkAccent} />}
        title="创建新身份"
        sub="生成新的 DID"
        onPress={onCreate}
      />
      <SheetRow
        icon={<IconScan20 size={22} color={C.inkAccent} />}
        title="登录已有身份"
        sub="导入 / 登录已有 DID"
        onPress={onSignIn}
      />
    </AnimatedBottomSheet>
  );
}

interface RowProps {
  icon: ReactNode;
  title: string;
  sub: string;
  /** The row shows a spinner until the promise settles. */
  onPress: () => Promise<void>;
}

function SheetRow({ icon, title, sub, onPress }: RowProps) {
  const [isBusy, setBusy] = useState(false);

  async function press() {
    setBusy(true);
    await onPress().finally(() => setBusy(false));
  }

  return (
    <Pressable
      role="button"
      disabled={isBusy}
      onPress={press}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <View style={styles.icon}>{isBusy ? <Spinner /> : icon}</View>
      <View style={styles.texts}>
        <AppText style={styles.rowTitle}>{title}</AppText>
        <AppText style={styles.sub}>{sub}</AppText>
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  panel: {
    borderTopLeftRadius: R.xxl,
    borderTopRightRadius: R.xxl,
    paddingTop: S.sm,
  },
  head: { alignItems: 'center', height: 48, justifyContent: 'center' },
  close: { left: S.lg, position: 'absolute' },
  title: { ...T.itemTitle, color: C.ink },
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.lg,
    minHeight: 64,
    paddingHorizontal: S.xl,
    paddingVertical: S.sm,
  },
  pressed: { backgroundColor: C.bgPage },
  icon: { alignItems: 'center', width: 22 },
  texts: { flex: 1, gap: S.xxs },
  rowTitle: { ...T.menuItem, color: C.ink },
  sub: { ...T.tiny, color: C.textSecondary },
});
