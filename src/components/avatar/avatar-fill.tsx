import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Boundary } from '@/components/ui/boundary';
import { ImageView } from '@/platform/views/image-view';
import { isBuiltinAvatarUri } from '@/services/avatar/avatar-ref';
import { C } from '@/theme/tokens';
import { BuiltinAvatar } from './builtin-avatar';
import { builtinAvatarOf } from './builtin-avatar-uri';

/**
 * The size of a built-in avatar, as a share of the box's shorter side. Other pictures fill the box.
 */
const PICTURE_SHARE = 0.62;

interface Props {
  did: string;
  uri?: string | null;
}

/** Fills a large box with a person's picture, or with a built-in avatar if they have none. */
export function AvatarFill({ did, uri }: Props) {
  const builtin = <BuiltinFill did={did} uri={uri} />;
  if (!uri || isBuiltinAvatarUri(uri)) return builtin;
  return (
    <Boundary value={uri} fallback={builtin}>
      <ImageView uri={uri} style={StyleSheet.absoluteFill} />
    </Boundary>
  );
}

function BuiltinFill({ did, uri }: Props) {
  const [size, setSize] = useState(0);
  return (
    <View
      onLayout={({ nativeEvent: { layout } }) =>
        setSize(Math.round(Math.min(layout.width, layout.height) * PICTURE_SHARE))
      }
      style={styles.fill}
    >
      {size > 0 && <BuiltinAvatar seed={did} xml={builtinAvatarOf(uri)?.xml} size={size} />}
    </View>
  );
}

const styles = StyleSheet.create({
  fill: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    backgroundColor: C.bgPage,
    justifyContent: 'center',
  },
});
