import { useRef } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import {
  AnimatedBottomSheet,
  type AnimatedBottomSheetHandle,
} from '@/components/ui/animated-bottom-sheet';
import { AppText } from '@/components/ui/app-text';
import { C, T } from '@/theme/tokens';

interface Props {
  question: string;
  /** Called without an answer if the sheet was only closed. */
  onEnd: (answer?: boolean) => void;
}

/**
 * Shows the answers "yes" and "no", but not the question, which only names the sheet for screen
 * readers. `onEnd` gets the answer once the sheet has slid out.
 */
export function YesNoSheet({ question, onEnd }: Props) {
  const { bottom } = useSafeAreaInsets();
  const sheet = useRef<AnimatedBottomSheetHandle>(null);
  const answer = useRef<boolean>(undefined);
  const close = () => sheet.current?.dismiss();
  /** Keeps the first answer and ignores further presses while the sheet slides out. */
  function pick(isYes: boolean): void {
    if (answer.current === undefined) answer.current = isYes;
    close();
  }

  return (
    <AnimatedBottomSheet
      ref={sheet}
      visible
      aria-label={question}
      backdropColor="rgba(0, 0, 0, 0.4)"
      fallbackHeight={130 + bottom}
      statusBarTranslucent
      onBackdropPress={close}
      onRequestClose={close}
      onDismissed={() => onEnd(answer.current)}
      panelStyle={{ paddingBottom: 26 + bottom }}
    >
      <Choice label="否" onPress={() => pick(false)} />
      <Choice label="是" isRuled onPress={() => pick(true)} />
    </AnimatedBottomSheet>
  );
}

interface ChoiceProps {
  label: string;
  /** Draws a line between this button and the one above it. */
  isRuled?: boolean;
  onPress: () => void;
}

const Choice = ({ label, isRuled, onPress }: ChoiceProps) => (
  <Pressable
    role="button"
    onPress={onPress}
    style={({ pressed }) => [styles.choice, isRuled && styles.ruled, pressed && styles.pressed]}
  >
    <AppText style={styles.label}>{label}</AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  choice: { alignItems: 'center', height: 52, justifyContent: 'center' },
  ruled: { borderTopColor: C.divider, borderTopWidth: 1 },
  pressed: { opacity: 0.6 },
  label: { ...T.menuItem, color: C.ink },
});
