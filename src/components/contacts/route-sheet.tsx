import { type ReactNode, useEffect, useState } from 'react';
import { Animated, Easing, StyleSheet, useWindowDimensions } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Backdrop } from '@/components/ui/backdrop';
import { BackdropBlur } from '@/components/ui/glass-surface';
import { NavBar } from '@/components/ui/nav-bar';
import { useBackPress } from '@/hooks/use-back-press';
import { useKeyboard } from '@/hooks/use-keyboard';
import { useT } from '@/i18n/i18n';
import { goBack } from '@/navigation/go-back';
import { NATIVE_DRIVER } from '@/platform/views/animation';
import { C, R } from '@/theme/tokens';

const ENTER_MS = 240;
const BLUR_RADIUS = 8;

interface Props {
  title: string;
  /** The sheet's height, as a share of the window's height. */
  share: number;
  /** Whether to blur the screen behind the sheet. */
  blur?: boolean;
  children: ReactNode;
}

/** A screen that slides up over the previous one. */
export function RouteSheet({ title, share, blur = false, children }: Props) {
  const t = useT();
  const [progress] = useState(() => new Animated.Value(0));
  const height = Math.round(useWindowDimensions().height * share);
  const { bottom } = useSafeAreaInsets();
  const { keyboardHeight } = useKeyboard();
  useBackPress(true, goBack);

  useEffect(() => {
    Animated.timing(progress, {
      toValue: 1,
      duration: ENTER_MS,
      easing: Easing.out(Easing.cubic),
      useNativeDriver: NATIVE_DRIVER,
    }).start();
  }, [progress]);

  const translateY = progress.interpolate({ inputRange: [0, 1], outputRange: [height, 0] });
  return (
    <>
      {/*
       * The blur has to be outside the view that fades in, because neither iPhones nor browsers
       * blur anything inside such a view.
       */}
      {blur && <BackdropBlur radius={BLUR_RADIUS} />}
      <Animated.View style={[StyleSheet.absoluteFill, { opacity: progress }]}>
        <Backdrop onPress={goBack} style={[StyleSheet.absoluteFill, styles.dim]} />
      </Animated.View>
      <Animated.View
        role="dialog"
        aria-label={t(title)}
        style={[
          styles.sheet,
          // The padding lets the user scroll the last rows above the keyboard.
          { height, paddingBottom: Math.max(bottom, keyboardHeight), transform: [{ translateY }] },
        ]}
      >
        <NavBar title={title} />
        {children}
      </Animated.View>
    </>
  );
}

const styles = StyleSheet.create({
  dim: { backgroundColor: 'rgba(0, 0, 0, 0.4)' },
  sheet: {
    backgroundColor: C.white,
    borderTopLeftRadius: R.xxl,
    borderTopRightRadius: R.xxl,
    bottom: 0,
    left: 0,
    overflow: 'hidden',
    position: 'absolute',
    right: 0,
  },
});
