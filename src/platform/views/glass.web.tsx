import { View, type ViewStyle } from 'react-native';
import type * as Phones from './glass';

export const hasNativeGlass: typeof Phones.hasNativeGlass = false;
export const needsBlurTarget: typeof Phones.needsBlurTarget = false;

export const GlassView: typeof Phones.GlassView = () => null;

/**
 * The colour that phones lay over the blur, for the light and the dark tint. A higher intensity
 * makes it less transparent.
 */
const TINT = {
  light: (intensity: number) => `rgba(255, 255, 255, ${intensity * 0.0097})`,
  dark: (intensity: number) => `rgba(25, 25, 25, ${intensity * 0.0069})`,
};

export const BlurView: typeof Phones.BlurView = ({
  intensity,
  reductionFactor,
  tint,
  target: _,
  style,
  ...props
}) => {
  const backdropFilter = `blur(${intensity / reductionFactor}px)`;
  const blur = { backdropFilter, backgroundColor: TINT[tint](intensity) } as ViewStyle;
  return <View {...props} style={[blur, style]} />;
};

export const BlurTargetView: typeof Phones.BlurTargetView = (props) => <View {...props} />;
