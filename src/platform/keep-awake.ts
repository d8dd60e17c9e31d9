import { activateKeepAwakeAsync, deactivateKeepAwake } from 'expo-keep-awake';
import { logFailure } from '@/lib/errors';

/** Keeps the screen on until the given function is called. One at a time for each reason. */
export function keepAwake(reason: 'call' | 'pairing'): () => void {
  activateKeepAwakeAsync(reason).catch(logFailure(`[${reason}] screen may go dark:`));
  return () => void deactivateKeepAwake(reason).catch(() => {});
}
