import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { BuiltinAvatar } from '@/components/avatar/builtin-avatar';
import { builtinAvatarOf } from '@/components/avatar/builtin-avatar-uri';
import { BackdropBlur, BlurTarget, BlurTargetProvider } from '@/components/ui/glass-surface';
import type { Did } from '@/lib/did';
import { ImageView } from '@/platform/views/image-view';
import { useCachedAvatarUri } from '@/services/avatar/avatar-display-cache';
import { isBuiltinAvatarUri } from '@/services/avatar/avatar-ref';
import { CallColors } from '@/theme/call-design';

const BLUR_RADIUS = 64;
/** Of the window's width. */
const BUILTIN_SHARE = 0.72;

interface Props {
  did: Did;
  avatarRef: string | null | undefined;
  uri?: string | null;
}

/** Fills the page of a voice call with the other person's picture, blurred and darkened. */
export function CallAvatarBackdrop({ did, avatarRef, uri }: Props) {
  const { width } = useWindowDimensions();
  const cached = useCachedAvatarUri(uri ? null : avatarRef, 'user', did);
  const shown = uri || cached;
  const builtin = builtinAvatarOf(shown);
  return (
    <BlurTargetProvider aria-hidden style={styles.backdrop}>
      <BlurTarget style={styles.picture}>
        {shown && !isBuiltinAvatarUri(shown) ? (
          <ImageView uri={shown} style={StyleSheet.absoluteFill} />
        ) : (
          (did || builtin) && (
            <BuiltinAvatar seed={did} xml={builtin?.xml} size={Math.round(width * BUILTIN_SHARE)} />
          )
        )}
      </BlurTarget>
      <BackdropBlur radius={BLUR_RADIUS} style={styles.blur} />
      <View style={styles.dim} />
    </BlurTargetProvider>
  );
}

const styles = StyleSheet.create({
  backdrop: {
    ...StyleSheet.absoluteFill,
    backgroundColor: CallColors.bg,
    overflow: 'hidden',
    pointerEvents: 'none',
  },
  picture: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center' },
  // At its edges a browser blurs a reflection.
  blur: { inset: -2 * BLUR_RADIUS },
  dim: { ...StyleSheet.absoluteFill, backgroundColor: CallColors.bg, opacity: 0.5 },
});
