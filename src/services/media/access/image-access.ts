import { appCore } from '@/core/app-core';
import { messageStateOf } from '@/core/create-app-core';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { cachedImage } from '@/services/media/image-cache';
import { readableLocalVideo } from '@/services/media/local-video';
import { identityContext } from '@/state/identity-context';
import { createImageAccess } from './create-image-access';
import { resolveImage } from './image-transfer';

const access = createImageAccess({ identity: identityContext, resolveImage });

messageStateOf(appCore).bindCommands(access);

export const { resolveImageUri, invalidateImage } = access;

/**
 * Finds the same picture as `resolveImageUri` if no download is needed. It is synchronous, so that
 * a message can be drawn with its picture right away.
 */
export function imageOnDevice(ref?: FrameMediaRef, localUri?: string): string | null {
  const owner = identityContext.currentIdentity();
  try {
    if (ref?.sha256) return owner && cachedImage(owner, ref);
    return localUri ? readableLocalVideo(localUri) : null;
  } catch {
    // The error isn't reported here, because `resolveImageUri` meets it again, and then it is
    // reported.
    return null;
  }
}
