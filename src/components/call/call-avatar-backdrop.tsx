import { Platform, StyleSheet, View } from 'react-native';
import { BuiltinAvatar } from '@/components/avatar/builtin-avatar';
import { builtinAvatarOf } from '@/components/avatar/builtin-avatar-uri';
import { Boundary } from '@/components/ui/boundary';
import { BackdropBlur, BlurTarget, BlurTargetProvider } from '@/components/ui/glass-surface';
import { usePageWidth } from '@/hooks/use-page-width';
import type { Did } from '@/lib/did';
import { ImageView } from '@/platform/views/image-view';
import { useCachedAvatarUri } from '@/services/avatar/avatar-display-cache';
import { isBuiltinAvatarUri } from '@/services/avatar/avatar-ref';
import { CallColors } from '@/theme/call-design';

const BLUR_RADIUS = 64;
/** The size of a built-in avatar, as a share of the page's width. */
const BUILTIN_SHARE = 0.72;
/**
 * Whether the picture itself is blurred, as in browsers, or a layer above it. In browsers such a
 * layer would let the picture's edge show.
 */
const BLURS_PICTURE = Platform.OS === 'web';

interface Props {
  did: Did;
  avatarRef: string | null | undefined;
  uri?: string | null;
}

/**
 * Fills the call's page with the other person's picture, blurred and darkened, while no video fills
 * it.
 */
export function CallAvatarBackdrop({ did, avatarRef, uri }: Props) {
  const width = usePageWidth();
  const cached = useCachedAvatarUri(uri ? null : avatarRef, 'user', did);
  const shown = uri || cached;
  const builtin = builtinAvatarOf(shown);
  return (
    <BlurTargetProvider aria-hidden style={styles.backdrop}>
      <BlurTarget style={[styles.picture, BLURS_PICTURE && styles.blurred]}>
        {shown && !isBuiltinAvatarUri(shown) ? (
          <Boundary value={shown} fallback={null}>
            <ImageView uri={shown} style={StyleSheet.absoluteFill} />
          </Boundary>
        ) : (
          (did || builtin) && (
            <BuiltinAvatar seed={did} xml={builtin?.xml} size={Math.round(width * BUILTIN_SHARE)} />
          )
        )}
      </BlurTarget>
      {!BLURS_PICTURE && <BackdropBlur radius={BLUR_RADIUS} />}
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
  // The picture reaches beyond the page, because its blurred edge would otherwise be visible.
  blurred: {
    bottom: -2 * BLUR_RADIUS,
    filter: `blur(${BLUR_RADIUS}px)`,
    left: -2 * BLUR_RADIUS,
    right: -2 * BLUR_RADIUS,
    top: -2 * BLUR_RADIUS,
  },
  dim: { ...StyleSheet.absoluteFill, backgroundColor: CallColors.bg, opacity: 0.5 },
});
