import { BlurTargetView as ExpoBlurTargetView, BlurView as ExpoBlurView } from 'expo-blur';
import { GlassView as ExpoGlassView, isLiquidGlassAvailable } from 'expo-glass-effect';
import { type ReactNode, type RefObject, useLayoutEffect, useState } from 'react';
import { Platform, type View, type ViewProps } from 'react-native';

/** Whether the system has a native glass effect. Only newer iPhones do. */
export const hasNativeGlass: boolean = isLiquidGlassAvailable();

/** Whether `BlurView` needs a `BlurTargetView`. Without one, Android draws only the tint. */
export const needsBlurTarget: boolean = Platform.OS === 'android';

export interface GlassViewProps extends ViewProps {
  glassStyle: 'regular' | 'clear';
  tintColor: string;
}

/** The system's glass effect, always in light colours. Works only if `hasNativeGlass` is `true`. */
export function GlassView({ glassStyle, ...props }: GlassViewProps): ReactNode {
  return <ExpoGlassView colorScheme="light" glassEffectStyle={glassStyle} {...props} />;
}

export interface BlurViewProps extends ViewProps {
  /** The strength of the blur and its tint, from 0 to 100. */
  intensity: number;
  /** The radius of the blur is `intensity` divided by this. iPhones ignore it. */
  reductionFactor: number;
  tint: 'light' | 'dark';
  /**
   * The view that is blurred. Where `needsBlurTarget` is `false`, everything behind is blurred
   * instead.
   */
  target: RefObject<View | null> | null;
}

export function BlurView({ reductionFactor, tint, target, ...props }: BlurViewProps): ReactNode {
  // The blur package looks for the view to blur only when `blurTarget` changes. If that view is
  // mounted together with this one, it may not exist yet, so it is passed after the first
  // rendering.
  const [drawn, setDrawn] = useState(false);
  useLayoutEffect(() => setDrawn(true), []);

  return (
    <ExpoBlurView
      blurMethod={target && drawn ? 'dimezisBlurView' : 'none'}
      blurReductionFactor={reductionFactor}
      blurTarget={target && drawn ? target : undefined}
      tint={tint === 'light' ? 'systemChromeMaterialLight' : 'dark'}
      {...props}
    />
  );
}

/** Content that a `BlurView` can blur as its `target`. In the browser this is a plain view. */
export function BlurTargetView(props: ViewProps & { ref: RefObject<View | null> }): ReactNode {
  return <ExpoBlurTargetView {...props} />;
}
