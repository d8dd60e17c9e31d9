import { BlurTargetView as ExpoBlurTargetView, BlurView as ExpoBlurView } from 'expo-blur';
import { GlassView as ExpoGlassView, isLiquidGlassAvailable } from 'expo-glass-effect';
import { type ReactNode, type RefObject, useLayoutEffect, useState } from 'react';
import { Platform, type View, type ViewProps } from 'react-native';

/** Whether the system has a glass of its own. False on Android and in the browser. */
export const hasNativeGlass: boolean = isLiquidGlassAvailable();

/** Android only tints what no `BlurTargetView` holds. */
export const needsBlurTarget: boolean = Platform.OS === 'android';

export interface GlassViewProps extends ViewProps {
  glassStyle: 'regular' | 'clear';
  tintColor: string;
}

/** Always in light colours. Only where `hasNativeGlass`. */
export function GlassView({ glassStyle, ...props }: GlassViewProps): ReactNode {
  return <ExpoGlassView colorScheme="light" glassEffectStyle={glassStyle} {...props} />;
}

export interface BlurViewProps extends ViewProps {
  /** From 0 to 100. */
  intensity: number;
  /** The radius is `intensity` divided by this. */
  reductionFactor: number;
  tint: 'light' | 'dark';
  /** What is blurred. Where none is needed, it is whatever lies behind. */
  target: RefObject<View | null> | null;
}

export function BlurView({ reductionFactor, tint, target, ...props }: BlurViewProps): ReactNode {
  // The package looks for the target only when it gets a new one, and a target that is drawn
  // together with this view may not be there at first.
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

/** Content that a `BlurView` can name as its target. In the browser a plain view. */
export function BlurTargetView(props: ViewProps & { ref: RefObject<View | null> }): ReactNode {
  return <ExpoBlurTargetView {...props} />;
}
