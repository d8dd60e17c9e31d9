import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { SvgPicture } from '@/platform/views/svg-picture';
import { builtinAvatarFor } from './builtin-avatar-uri';

export const AVATAR_RING_W = 4;
export const AVATAR_RING_COLOR = '#FFFFFF';
export const AVATAR_SHADOW = '0px 5px 7.8px 2px rgba(83, 83, 83, 0.24)';

/**
 * How far the ring of a selected avatar reaches beyond the picture. Half of the ring's width is
 * inside.
 */
const RING_OUT = 2;

interface Props {
  /** Selects the avatar if `xml` is missing. Usually a DID. */
  seed?: string;
  /** The avatar as a complete SVG document. */
  xml?: string;
  size: number;
  /** The radius of the corners. By default the avatar is a circle. */
  radius?: number;
  selected?: boolean;
  style?: StyleProp<ViewStyle>;
}

/** One of the avatars that come with the app. */
export function BuiltinAvatar({ seed = '', xml, size, radius, selected = false, style }: Props) {
  const square = { height: size, width: size };
  const borderRadius = radius ?? size / 2;
  return (
    <View style={[square, style]}>
      <View style={[styles.clip, square, { borderRadius }, selected && styles.selected]}>
        <SvgPicture xml={xml ?? builtinAvatarFor(seed).xml} size={size} />
      </View>
      {selected && <View style={[styles.ring, { borderRadius: borderRadius + RING_OUT }]} />}
    </View>
  );
}

const styles = StyleSheet.create({
  clip: { alignItems: 'center', justifyContent: 'center', overflow: 'hidden' },
  selected: { boxShadow: AVATAR_SHADOW },
  ring: {
    borderColor: AVATAR_RING_COLOR,
    borderWidth: AVATAR_RING_W,
    bottom: -RING_OUT,
    left: -RING_OUT,
    pointerEvents: 'none',
    position: 'absolute',
    right: -RING_OUT,
    top: -RING_OUT,
  },
});
