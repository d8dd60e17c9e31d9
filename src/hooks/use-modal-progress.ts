import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Animated, Easing } from 'react-native';
import { NATIVE_DRIVER } from '@/platform/views/animation';

const ENTER_MS = 300;
const DISMISS_MS = 220;
/**
 * The animation starts after this time at the latest, even if the window never reports that it is
 * shown.
 */
const LATEST_ENTER_MS = 500;

type Stage = 'hidden' | 'entered' | 'dismissing';

/**
 * Animates the content of a modal window from 0 (hidden) to 1 (shown). Pass `enter` to the window's
 * `onShow`. Setting `visible` to `false` hides the content at once. `dismiss` fades it out and then
 * calls `onDismissed`, where the owner has to set `visible` to `false`.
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
