import type { Did } from '@/lib/did';
import { appState } from '@/platform/app-state';
import { followPrivateGroups } from './privacy-push-bind';
import { bindPushAccount, watchForegroundPushRetry } from './push-lifecycle';

let ends: (() => void)[] = [];

/** From now on pushes for that identity come to this phone, or for nobody. */
export async function bindPushes(did: Did | null): Promise<void> {
  for (const end of ends) end();
  ends = did ? [watchForegroundPushRetry(appState), followPrivateGroups(did)] : [];
  await bindPushAccount(did);
}
