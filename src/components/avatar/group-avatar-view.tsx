import { StyleSheet, View } from 'react-native';
import { IconGroupGlyph26, IconPrivacyShield20 } from '@/components/icons';
import { Boundary } from '@/components/ui/boundary';
import { ImageView } from '@/platform/views/image-view';
import { isBuiltinAvatarUri } from '@/services/avatar/avatar-ref';
import { C, GROUP_AVATAR_PALETTE, GROUP_AVATAR_RATIO } from '@/theme/tokens';
import { BuiltinAvatar } from './builtin-avatar';
import { builtinAvatarOf } from './builtin-avatar-uri';

export { groupAvatarColorIndex as groupColorIndex } from '@/theme/group-avatar-palette';

interface Props {
  size: number;
  /** Whether to add the shield of a private group. */
  isPrivacy?: boolean;
  uri?: string | null;
  /**
   * Selects the colours of a group without a picture. Any whole number will do, because the palette
   * repeats.
   */
  colorIndex: number;
}

/** A group's picture in a square with round corners. */
export function GroupAvatarView({ size, isPrivacy = false, ...picture }: Props) {
  if (!isPrivacy) return <Picture size={size} {...picture} />;
  return (
    <View style={{ height: size, width: size }}>
      <Picture size={size} {...picture} />
      <View style={styles.badge}>
        <IconPrivacyShield20 size={size * GROUP_AVATAR_RATIO.badge} color={C.privacyBadge} />
      </View>
    </View>
  );
}

function Picture({ size, uri, colorIndex }: Omit<Props, 'isPrivacy'>) {
  const radius = size * GROUP_AVATAR_RATIO.radius;
  const builtin = builtinAvatarOf(uri);
  if (builtin) return <BuiltinAvatar xml={builtin.xml} size={size} radius={radius} />;

  const square = { borderRadius: radius, height: size, width: size };
  const colors = GROUP_AVATAR_PALETTE.at(colorIndex % GROUP_AVATAR_PALETTE.length);
  const plate = (
    <View style={[styles.plate, square, { backgroundColor: colors?.bg }]}>
      <IconGroupGlyph26 size={size * GROUP_AVATAR_RATIO.glyph} color={colors?.fg} />
    </View>
  );
  if (!uri || isBuiltinAvatarUri(uri)) return plate;
  return (
    <Boundary value={uri} fallback={plate}>
      <ImageView uri={uri} style={square} />
    </Boundary>
  );
}

const styles = StyleSheet.create({
  badge: { bottom: 0, pointerEvents: 'none', position: 'absolute', right: 0 },
  plate: { alignItems: 'center', justifyContent: 'center' },
});
