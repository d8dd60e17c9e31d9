import { useRef } from 'react';
import { Pressable, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconCheck20 } from '@/components/icons';
import {
  AnimatedBottomSheet,
  type AnimatedBottomSheetHandle,
} from '@/components/ui/animated-bottom-sheet';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import type { LockTiming } from '@/services/app-lock/lock-policy';
import { C, R, S, T } from '@/theme/tokens';
import { LOCK_TIMING_LABEL, LOCK_TIMING_ORDER } from './timing-labels';

interface Props {
  value: LockTiming;
  onPick: (timing: LockTiming) => void;
  onClose: () => void;
}

/** Asks how long the app may be away before it locks. Its owner hears of the answer once it is gone. */
export function AutoLockSheet({ value, onPick, onClose }: Props) {
  const t = useT();
  const { top, bottom, left, right } = useSafeAreaInsets();
  const { height } = useWindowDimensions();
  const sheet = useRef<AnimatedBottomSheetHandle>(null);
  const picked = useRef<LockTiming | 'close'>(undefined);

  /** The first answer holds. */
  function end(answer: LockTiming | 'close'): void {
    picked.current ??= answer;
    sheet.current?.dismiss();
  }
  const close = () => end('close');

  function tell(): void {
    const { current } = picked;
    if (current && current !== 'close') onPick(current);
    else onClose();
  }

  return (
    <AnimatedBottomSheet
      ref={sheet}
      visible
      backdropColor="rgba(0, 0, 0, 0.4)"
      fallbackHeight={324 + bottom}
      statusBarTranslucent
      onBackdropPress={close}
      onRequestClose={close}
      onDismissed={tell}
      panelStyle={[
        styles.panel,
        {
          maxHeight: Math.max(0, height - top),
          paddingBottom: bottom,
          paddingLeft: left,
          paddingRight: right,
        },
      ]}
    >
      <View style={styles.head}>
        <AppText role="heading" style={styles.title}>
          自动锁定
        </AppText>
        <Pressable role="button" aria-label={t('关闭')} onPress={close} style={styles.close}>
          <AppText raw style={styles.cross}>
            ✕
          </AppText>
        </Pressable>
      </View>
      <ScrollView bounces={false}>
        {LOCK_TIMING_ORDER.map((timing, place) => (
          <Pressable
            key={timing}
            role="radio"
            aria-checked={timing === value}
            onPress={() => end(timing)}
            style={({ pressed }) => [styles.row, pressed && styles.pressed]}
          >
            <AppText style={[styles.label, timing === value && styles.chosen]}>
              {LOCK_TIMING_LABEL[timing]}
            </AppText>
            {timing === value && (
              <View aria-hidden testID={`auto-lock-selected-${timing}`}>
                <IconCheck20 color={C.link} />
              </View>
            )}
            {place < LOCK_TIMING_ORDER.length - 1 && <View style={styles.divider} />}
          </Pressable>
        ))}
      </ScrollView>
    </AnimatedBottomSheet>
  );
}

const styles = StyleSheet.create({
  panel: {
    backgroundColor: C.white,
    borderTopLeftRadius: R.xl,
    borderTopRightRadius: R.xl,
    overflow: 'hidden',
  },
  head: {
    alignItems: 'center',
    borderBottomColor: C.divider,
    borderBottomWidth: 1,
    height: 56,
    justifyContent: 'center',
  },
  title: { ...T.itemTitle, color: C.ink },
  close: {
    alignItems: 'center',
    height: 44,
    justifyContent: 'center',
    left: S.md,
    position: 'absolute',
    width: 44,
  },
  cross: { color: C.textSlate, fontSize: 18, lineHeight: 24 },
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    justifyContent: 'space-between',
    minHeight: 52,
    paddingHorizontal: S.xl,
  },
  pressed: { opacity: 0.6 },
  label: { color: C.ink, flexShrink: 1, fontSize: 16, lineHeight: 22 },
  chosen: { color: C.link, fontWeight: '500' },
  divider: {
    backgroundColor: C.divider,
    bottom: 0,
    height: StyleSheet.hairlineWidth,
    left: S.xl,
    position: 'absolute',
    right: S.xl,
  },
});
