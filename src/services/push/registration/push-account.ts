import type { Did } from '@/lib/did';
import { appState } from '@/platform/app-state';
import { followPrivateGroups } from './privacy-push-bind';
import { bindPushAccount, watchForegroundPushRetry } from './push-lifecycle';

let ends: (() => void)[] = [];

/** Sends the identity's pushes to this phone from now on. With null, no pushes are sent to it. */
export async function bindPushes(did: Did | null): Promise<void> {
  for (const end of ends) end();
  ends = did ? [watchForegroundPushRetry(appState), followPrivateGroups(did)] : [];
  await bindPushAccount(did);
}
