import { useEffect, useState } from 'react';
import { watchRemoteVideoRecovery } from '@/components/call/video/video-recovery';
import type { Did } from '@/lib/did';

/**
 * Whether a person's video can be shown. After an interruption it can't until new frames have
 * arrived.
 */
export function useRecoveredRemoteVideo(did: Did, interrupted: boolean): boolean {
  /**
   * The person whose video is known to run. This is `did` from the start if the connection is fine
   * when the screen opens, so that the video shows at once.
   */
  const [running, setRunning] = useState(interrupted ? null : did);
  if (running !== null && (interrupted || running !== did)) setRunning(null);

  const isReady = !interrupted && running === did;
  const isAwaited = did !== '' && !interrupted && !isReady;
  useEffect(() => {
    if (isAwaited) return watchRemoteVideoRecovery(did, () => setRunning(did));
  }, [did, isAwaited]);

  return did === '' || isReady;
}
