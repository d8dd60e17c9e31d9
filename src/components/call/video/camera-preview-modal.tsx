import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { CameraView, type CameraViewProps } from '@/platform/media/camera';
import { Modal } from '@/platform/views/modal';
import { Pressable } from '@/platform/views/pressable';
import { CallColors } from '@/theme/call-design';
import { R, S, T } from '@/theme/tokens';

type Facing = CameraViewProps['facing'];

const OPTIONS = { front: '前置相机', back: '后置相机' } as const;

interface Props {
  visible: boolean;
  initialFacing?: Facing;
  onCancel: () => void;
  onConfirm: (facing: Facing) => void;
}

/** Shows the user their own video before the others can see it. */
export function CameraPreviewModal({
  visible,
  initialFacing = 'front',
  onCancel,
  onConfirm,
}: Props) {
  const { top, bottom } = useSafeAreaInsets();
  const [facing, setFacing] = useState(initialFacing);
  return (
    <Modal
      aria-label={useT()('视频预览')}
      animationType="slide"
      onRequestClose={onCancel}
      statusBarTranslucent
      visible={visible}
    >
      <View style={[styles.page, { paddingTop: top + S.sm, paddingBottom: bottom + S.lg }]}>
        <View style={styles.bar}>
          <Pressable role="button" hitSlop={S.sm} onPress={onCancel} style={styles.cancel}>
            <AppText style={styles.barText}>取消</AppText>
          </Pressable>
          <AppText role="heading" style={styles.title}>
            视频预览
          </AppText>
        </View>
        {visible && <CameraView key={facing} facing={facing} style={styles.picture} />}
        <View role="radiogroup" style={styles.options}>
          {(Object.keys(OPTIONS) as Facing[]).map((option) => (
            <Pressable
              key={option}
              role="radio"
              aria-checked={option === facing}
              hitSlop={S.sm}
              onPress={() => setFacing(option)}
            >
              <AppText style={[styles.option, option === facing && styles.chosen]}>
                {OPTIONS[option]}
              </AppText>
            </Pressable>
          ))}
        </View>
        <Pressable
          role="button"
          onPress={() => onConfirm(facing)}
          style={({ pressed }) => [styles.confirm, pressed && styles.pressed]}
        >
          <AppText style={styles.confirmLabel}>继续</AppText>
        </Pressable>
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  page: { backgroundColor: 'black', flex: 1, gap: S.lg },
  bar: { alignItems: 'center', height: 32, justifyContent: 'center' },
  cancel: { left: S.lg, position: 'absolute' },
  barText: { ...T.menuItem, color: CallColors.text },
  title: { ...T.itemTitle, color: CallColors.text },
  picture: { flex: 1, overflow: 'hidden' },
  options: { flexDirection: 'row', gap: S.xxl, justifyContent: 'center' },
  option: { ...T.body, color: CallColors.subText },
  chosen: { ...T.bodyMedium, color: CallColors.text },
  confirm: {
    alignItems: 'center',
    backgroundColor: CallColors.ctlOn,
    borderRadius: R.pill,
    height: 50,
    justifyContent: 'center',
    marginHorizontal: S.lg,
  },
  pressed: { opacity: 0.8 },
  confirmLabel: { ...T.buttonText, color: CallColors.white },
});
