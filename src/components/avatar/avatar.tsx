import { Boundary } from '@/components/ui/boundary';
import { ImageView } from '@/platform/views/image-view';
import { useCachedAvatarUri } from '@/services/avatar/avatar-display-cache';
import { isBuiltinAvatarUri } from '@/services/avatar/avatar-ref';
import { BuiltinAvatar } from './builtin-avatar';
import { builtinAvatarOf } from './builtin-avatar-uri';

interface Props {
  /** The person. Also picks the picture when there is no other. */
  did: string;
  size?: number;
  /** An address that can be shown. Without one it is found by `avatarRef` or the person. */
  uri?: string | null;
  /** What the person's profile says. */
  avatarRef?: string | null;
  /** Given for one's own avatar, of which the phone keeps a copy. */
  ownDid?: string;
}

/** A person in a circle: with their own picture, or one that comes with the app. */
export function Avatar({ did, size = 48, uri, avatarRef, ownDid }: Props) {
  const cached = useCachedAvatarUri(uri ? null : avatarRef, 'user', did, ownDid);
  const shown = uri ?? cached;
  const builtin = <BuiltinAvatar seed={did} xml={builtinAvatarOf(shown)?.xml} size={size} />;
  if (!shown || isBuiltinAvatarUri(shown)) return builtin;
  return (
    <Boundary value={shown} fallback={builtin}>
      <ImageView uri={shown} style={{ borderRadius: size / 2, height: size, width: size }} />
    </Boundary>
  );
}
