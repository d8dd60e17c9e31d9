import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Animated, Easing } from 'react-native';
import { NATIVE_DRIVER } from '@/platform/views/animation';

const ENTER_MS = 300;
const DISMISS_MS = 220;
/** The entrance begins by then, even if the window never says that it is up. */
const LATEST_ENTER_MS = 500;

type Stage = 'hidden' | 'entered' | 'dismissing';

/**
 * A progress from 0 (hidden) to 1 (shown) for what stands in a modal window. Hand `enter` to the
 * window's `onShow`. Hiding through `visible` is immediate; `dismiss` fades out first and then calls
 * `onDismissed`, in which the owner clears `visible`.
 */
export function useModalProgress(visible: boolean, onDismissed?: () => void) {
  const [progress] = useState(() => new Animated.Value(0));
  const stage = useRef<Stage>('hidden');

  const run = (toValue: number, duration: number, easing: (time: number) => number) =>
    Animated.timing(progress, { toValue, duration, easing, useNativeDriver: NATIVE_DRIVER });

  function enter(): void {
    if (stage.current !== 'hidden') return;
    stage.current = 'entered';
    run(1, ENTER_MS, Easing.out(Easing.cubic)).start();
  }

  function dismiss(): void {
    if (stage.current === 'dismissing') return;
    stage.current = 'dismissing';
    run(0, DISMISS_MS, Easing.in(Easing.cubic)).start(({ finished }) => {
      if (finished) onDismissed?.();
      else if (stage.current === 'dismissing') stage.current = 'entered';
    });
  }

  const enterAtLast = useEffectEvent(enter);
  useEffect(() => {
    if (!visible) {
      stage.current = 'hidden';
      progress.setValue(0);
      return;
    }
    const timer = setTimeout(() => enterAtLast(), LATEST_ENTER_MS);
    return () => clearTimeout(timer);
  }, [progress, visible]);

  return { progress, enter, dismiss };
}
