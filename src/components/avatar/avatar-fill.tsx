import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { C } from '@/theme/tokens';
import { BuiltinAvatar } from './builtin-avatar';
import { builtinAvatarOf } from './builtin-avatar-uri';

/** Of the shorter side. */
const PICTURE_SHARE = 0.62;

/** Fills a large box with the built-in picture of a person who has no image. */
export function AvatarFill({ did, uri }: { did: string; uri?: string | null }) {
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
