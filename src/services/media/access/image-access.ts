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

/** What `resolveImageUri` finds without a download, but at once: a row is drawn with its picture. */
export function imageOnDevice(ref?: FrameMediaRef, localUri?: string): string | null {
  const owner = identityContext.currentIdentity();
  try {
    if (ref?.sha256) return owner && cachedImage(owner, ref);
    return localUri ? readableLocalVideo(localUri) : null;
  } catch {
    // Whoever loads it is told what is wrong.
    return null;
  }
}
