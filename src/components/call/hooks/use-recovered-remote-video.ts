import { useEffect, useState } from 'react';
import { watchRemoteVideoRecovery } from '@/components/call/video/video-recovery';
import type { Did } from '@/lib/did';

/** Whether somebody's video may be shown, which it may not until it runs again after a break. */
export function useRecoveredRemoteVideo(did: Did, interrupted: boolean): boolean {
  /** Whose video runs, as far as is known. A screen that opens in a running call shows it at once. */
  const [running, setRunning] = useState(interrupted ? null : did);
  if (running !== null && (interrupted || running !== did)) setRunning(null);

  const isReady = !interrupted && running === did;
  const isAwaited = did !== '' && !interrupted && !isReady;
  useEffect(() => {
    if (isAwaited) return watchRemoteVideoRecovery(did, () => setRunning(did));
  }, [did, isAwaited]);

  return did === '' || isReady;
}
