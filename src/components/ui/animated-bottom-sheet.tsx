import { type ReactNode, type Ref, useImperativeHandle, useState } from 'react';
import { Animated, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { useModalProgress } from '@/hooks/use-modal-progress';
import { C, R } from '@/theme/tokens';
import { Backdrop } from './backdrop';
import { PageModal } from './page-modal';
import { ReaderExit } from './reader-exit';

export interface AnimatedBottomSheetHandle {
  /**
   * Slides the sheet out and then calls `onDismissed`, where the caller must set `visible` to
   * false.
   */
  dismiss: () => void;
}

interface Props {
  ref?: Ref<AnimatedBottomSheetHandle>;
  visible: boolean;
  children: ReactNode;
  backdropColor: string;
  panelStyle?: StyleProp<ViewStyle>;
  /** The sheet's name for screen readers. Callers needn't translate it. */
  'aria-label': string;
  /** How far the panel slides before it has been measured. */
  fallbackHeight?: number;
  /** How far the panel slides, even if its measured height differs. */
  fixedHeight?: number;
  statusBarTranslucent?: boolean;
  /** Whether panel and backdrop ignore presses. The system's back button is still reported. */
  interactionDisabled?: boolean;
  onBackdropPress?: () => void;
  onRequestClose?: () => void;
  onPanelLayout?: (height: number) => void;
  onDismissed?: () => void;
}

/** A panel that slides up from the bottom edge. It stays open until the caller closes it. */
export function AnimatedBottomSheet({
  ref,
  visible,
  children,
  backdropColor,
  panelStyle,
  fallbackHeight = 320,
  fixedHeight,
  statusBarTranslucent,
  interactionDisabled = false,
  onBackdropPress,
  onRequestClose,
  onPanelLayout,
  onDismissed,
  'aria-label': label,
}: Props) {
  const { progress, enter, dismiss } = useModalProgress(visible, onDismissed);
  const [panelHeight, setPanelHeight] = useState(0);
  useImperativeHandle(ref, () => ({ dismiss }), [dismiss]);

  const travel = fixedHeight ?? (panelHeight || fallbackHeight);
  const translateY = progress.interpolate({ inputRange: [0, 1], outputRange: [travel, 0] });
  return (
    <PageModal
      aria-label={label}
      animationType="none"
      onRequestClose={onRequestClose}
      onShow={enter}
      statusBarTranslucent={statusBarTranslucent}
      transparent
      visible={visible}
    >
      <Animated.View
        style={[StyleSheet.absoluteFill, { backgroundColor: backdropColor, opacity: progress }]}
        testID="animated-bottom-sheet-backdrop"
      >
        <Backdrop
          disabled={interactionDisabled}
          onPress={onBackdropPress}
          style={StyleSheet.absoluteFill}
          testID="animated-bottom-sheet-backdrop-press"
        />
      </Animated.View>
      <Animated.View
        aria-hidden={interactionDisabled}
        onLayout={({ nativeEvent: { layout } }) => {
          setPanelHeight(layout.height);
          onPanelLayout?.(layout.height);
        }}
        style={[
          styles.panel,
          panelStyle,
          { pointerEvents: interactionDisabled ? 'none' : 'auto', transform: [{ translateY }] },
        ]}
        testID="animated-bottom-sheet-panel"
      >
        {children}
      </Animated.View>
      <ReaderExit onPress={interactionDisabled ? undefined : onBackdropPress} />
    </PageModal>
  );
}

const styles = StyleSheet.create({
  panel: {
    backgroundColor: C.white,
    borderTopLeftRadius: R.xl,
    borderTopRightRadius: R.xl,
    bottom: 0,
    left: 0,
    overflow: 'hidden',
    position: 'absolute',
    right: 0,
  },
});
