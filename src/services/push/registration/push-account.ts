import type { Did } from '@/lib/did';
import { appState } from '@/platform/app-state';
import { followPrivateGroups } from './privacy-push-bind';
import { bindPushAccount, watchForegroundPushRetry } from './push-lifecycle';

let ends: (() => void)[] = [];

/**
 * Registers this phone for the identity's pushes, and keeps the registration up to date. Null only
 * ends the updates: `unbindPushAccount` deletes the registration.
 */
export async function bindPushes(did: Did | null): Promise<void> {
  for (const end of ends) end();
  ends = did ? [watchForegroundPushRetry(appState), followPrivateGroups(did)] : [];
  await bindPushAccount(did);
}
