import { activateKeepAwakeAsync, deactivateKeepAwake } from 'expo-keep-awake';
import { logFailure } from '@/lib/errors';

const TAG = 'call';

/** Keeps the screen on until the given function is called. One at a time. */
export function keepAwake(): () => void {
  activateKeepAwakeAsync(TAG).catch(logFailure('[call] screen may go dark:'));
  return () => void deactivateKeepAwake(TAG).catch(() => {});
}
