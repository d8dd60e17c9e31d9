import { activateKeepAwakeAsync, deactivateKeepAwake } from 'expo-keep-awake';
import { logFailure } from '@/lib/errors';

/**
 * Keeps the screen on until the returned function is called. Don't use the same reason twice at the
 * same time: the end of one would end both.
 */
export function keepAwake(reason: 'call' | 'listening' | 'pairing' | 'recording'): () => void {
  activateKeepAwakeAsync(reason).catch(logFailure(`[${reason}] screen may go dark:`));
  return () => void deactivateKeepAwake(reason).catch(() => {});
}
