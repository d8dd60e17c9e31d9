import { useRef } from 'react';
import { Pressable, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconCheck20 } from '@/components/icons';
import { useT } from '@/i18n/i18n';
import { C, S, T } from '@/theme/tokens';
import { AnimatedBottomSheet, type AnimatedBottomSheetHandle } from './animated-bottom-sheet';
import { AppText } from './app-text';

interface Choice<Value> {
  value: Value;
  label: string;
  /** A second line that explains the choice. */
  sub?: string;
}

interface Props<Value> {
  title: string;
  choices: readonly Choice<Value>[];
  value: Value;
  /** Colour of the check mark beside the current choice. */
  tint: string;
  /** The check mark gets this id, followed by "-selected-" and the value. */
  testID: string;
  onPick: (value: Value) => void;
  onClose: () => void;
}

/**
 * Lets the user pick one of several values in a sheet at the bottom edge. The caller gets the
 * answer once the sheet has slid out.
 */
export function ChoiceSheet<Value extends string>(props: Props<Value>) {
  const { title, choices, value, tint, testID, onPick, onClose } = props;
  const t = useT();
  const { top, bottom, left, right } = useSafeAreaInsets();
  const { height } = useWindowDimensions();
  const sheet = useRef<AnimatedBottomSheetHandle>(null);
  const picked = useRef<Value | null>(undefined);

  /** Keeps the first answer and ignores further presses while the sheet slides out. */
  function end(answer: Value | null): void {
    if (picked.current === undefined) picked.current = answer;
    sheet.current?.dismiss();
  }
  const close = () => end(null);

  function tell(): void {
    if (picked.current) onPick(picked.current);
    else onClose();
  }

  return (
    <AnimatedBottomSheet
      ref={sheet}
      visible
      aria-label={title}
      backdropColor="rgba(0, 0, 0, 0.4)"
      fallbackHeight={324 + bottom}
      statusBarTranslucent
      onBackdropPress={close}
      onRequestClose={close}
      onDismissed={tell}
      panelStyle={{
        maxHeight: Math.max(0, height - top),
        paddingBottom: bottom,
        paddingLeft: left,
        paddingRight: right,
      }}
    >
      <View style={styles.head}>
        <AppText role="heading" style={styles.title}>
          {title}
        </AppText>
        <Pressable role="button" aria-label={t('关闭')} onPress={close} style={styles.close}>
          <AppText raw style={styles.cross}>
            ✕
          </AppText>
        </Pressable>
      </View>
      <ScrollView bounces={false}>
        {choices.map((choice, place) => {
          const isChosen = choice.value === value;
          return (
            <Pressable
              key={choice.value}
              role="radio"
              aria-checked={isChosen}
              onPress={() => end(choice.value)}
              style={({ pressed }) => [styles.row, pressed && styles.pressed]}
            >
              <View style={styles.texts}>
                <AppText style={[styles.label, isChosen && { color: tint, fontWeight: '500' }]}>
                  {choice.label}
                </AppText>
                {choice.sub && <AppText style={styles.sub}>{choice.sub}</AppText>}
              </View>
              {isChosen && (
                <View aria-hidden testID={`${testID}-selected-${choice.value}`}>
                  <IconCheck20 color={tint} />
                </View>
              )}
              {place < choices.length - 1 && <View style={styles.divider} />}
            </Pressable>
          );
        })}
      </ScrollView>
    </AnimatedBottomSheet>
  );
}

const styles = StyleSheet.create({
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
    gap: S.md,
    minHeight: 52,
    paddingHorizontal: S.xl,
  },
  pressed: { opacity: 0.6 },
  texts: { flex: 1, gap: S.xxs, paddingVertical: S.md },
  label: { color: C.ink, fontSize: 16, lineHeight: 22 },
  sub: { ...T.caption, color: C.textSecondary },
  divider: {
    backgroundColor: C.divider,
    bottom: 0,
    height: StyleSheet.hairlineWidth,
    left: S.xl,
    position: 'absolute',
    right: S.xl,
  },
});
