import { Boundary } from '@/components/ui/boundary';
import type { Did } from '@/lib/did';
import { ImageView } from '@/platform/views/image-view';
import { useCachedAvatarUri } from '@/services/avatar/avatar-display-cache';
import { isBuiltinAvatarUri } from '@/services/avatar/avatar-ref';
import { BuiltinAvatar } from './builtin-avatar';
import { builtinAvatarOf } from './builtin-avatar-uri';

interface Props {
  /**
   * The person's DID or, in a private group, their signing key. It also selects the built-in avatar
   * if the person has no picture.
   */
  did: string;
  size?: number;
  /**
   * The address of the picture. If it is missing, the picture is found by `avatarRef`, or else by
   * `did`.
   */
  uri?: string | null;
  /** The reference to the picture in the person's profile. */
  avatarRef?: string | null;
  /**
   * The person's DID again, if it is an identity of the user. Its last picture is shown until the
   * new one is ready.
   */
  ownDid?: Did;
}

/** A person's picture in a circle, or a built-in avatar if they have none. */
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
