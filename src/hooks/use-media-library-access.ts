import { useEffect, useEffectEvent, useState } from 'react';
import { appState } from '@/platform/app-state';
import { watchMediaLibrary } from '@/platform/media/media-library';
import * as systemUi from '@/services/app-lock/system-ui';
import { followMediaAccess, type MediaAccessStatus } from '@/services/media/follow-media-access';

export interface MediaLibraryAccessState {
  status: MediaAccessStatus;
  /**
   * Changes whenever the phone's pictures, or the app's access to them, may have changed. Remember
   * it when work begins, and drop the results if it isn't current any more.
   */
  revision: number;
  isCurrent: (revision: number) => boolean;
}

interface Callbacks {
  onDenied?: () => void;
  onError?: () => void;
}

/**
 * What the app may see of the phone's pictures. Asks the user to allow more only when the screen
 * opens.
 */
export function useMediaLibraryAccess(
  purpose: systemUi.MediaPurpose,
  callbacks: Callbacks = {},
): MediaLibraryAccessState {
  const [access, setAccess] = useState<Pick<MediaLibraryAccessState, 'status' | 'revision'>>({
    status: 'unknown',
    revision: 0,
  });
  const [revisions] = useState({ current: 0 });
  const onDenied = useEffectEvent(() => callbacks.onDenied?.());
  const onError = useEffectEvent(() => callbacks.onError?.());

  useEffect(
    () =>
      followMediaAccess(purpose, revisions, {
        ...{ ...systemUi, watchMediaLibrary, appState },
        onStatus: (status, revision) => setAccess({ status, revision }),
        onDenied: () => onDenied(),
        onError: () => onError(),
      }),
    [purpose, revisions],
  );

  return { ...access, isCurrent: (revision) => revision === revisions.current };
}
