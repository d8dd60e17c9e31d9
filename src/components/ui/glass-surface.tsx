import { createContext, type RefObject, useContext, useRef } from 'react';
import { StyleSheet, View, type ViewProps } from 'react-native';
import {
  BlurTargetView,
  BlurView,
  GlassView,
  hasNativeGlass,
  needsBlurTarget,
} from '@/platform/views/glass';
import { Glass } from '@/theme/tokens';

const TargetContext = createContext<RefObject<View | null> | null>(null);

/**
 * Lets each glass surface inside it find the `BlurTarget` that it blurs. Of nested providers the
 * nearest one counts.
 */
export function BlurTargetProvider({ children, ...props }: ViewProps) {
  const target = useRef<View>(null);
  return (
    <TargetContext value={target}>
      <View {...props}>{children}</View>
    </TargetContext>
  );
}

/** The content that glass surfaces blur. Each `BlurTargetProvider` contains exactly one. */
export function BlurTarget(props: ViewProps) {
  const target = useContext(TargetContext);
  return target ? <BlurTargetView {...props} ref={target} /> : <View {...props} />;
}

interface GlassSurfaceProps extends ViewProps {
  /** Strength of the white tint, from 0 to 1. */
  whiteAlpha?: number;
  /**
   * Strength of the white tint where nothing can be blurred: on Android, outside a
   * `BlurTargetProvider`. It must be high enough to keep texts on the glass readable.
   */
  unblurredAlpha?: number;
  blurRadius?: number;
  /** Only for the system's own glass effect, which needs neither a `BlurTarget` nor a radius. */
  glassStyle?: 'regular' | 'clear';
}

export function GlassSurface({
  whiteAlpha = Glass.glassAlpha,
  unblurredAlpha = whiteAlpha,
  blurRadius = 18,
  glassStyle = 'regular',
  children,
  ...props
}: GlassSurfaceProps) {
  const target = useContext(TargetContext);
  if (hasNativeGlass) {
    const tintColor = `rgba(255,255,255,${whiteAlpha})`;
    return (
      <GlassView glassStyle={glassStyle} tintColor={tintColor} {...props}>
        {children}
      </GlassView>
    );
  }

  const alpha = needsBlurTarget && !target ? unblurredAlpha : whiteAlpha;
  const intensity = Math.min(100, Math.max(0, (alpha / FULL_TINT) * 100));
  return (
    <View {...props}>
      <BlurView
        intensity={intensity}
        reductionFactor={blurRadius > 0 ? intensity / blurRadius : 1}
        tint="light"
        target={target}
        style={styles.blur}
      />
      {children}
    </View>
  );
}

export default GlassSurface;

const styles = StyleSheet.create({
  // In browsers, the invisible area that makes a small button easier to press lies behind this
  // blur, so presses have to pass through.
  blur: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
});

/** Opacity of the white layer that `BlurView` draws for the tint "light" at full intensity. */
const FULL_TINT = 0.97;

const BACKDROP_INTENSITY = 8;

/** A dark blur that fills its parent. */
export function BackdropBlur({ radius }: { radius: number }) {
  return (
    <BlurView
      intensity={BACKDROP_INTENSITY}
      reductionFactor={BACKDROP_INTENSITY / radius}
      tint="dark"
      target={useContext(TargetContext)}
      style={StyleSheet.absoluteFill}
    />
  );
}
