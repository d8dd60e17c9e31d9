import { serverTimeNow } from '@/core/server-clock';
import { nothingIfDamaged } from '@/lib/errors';
import { deviceSessionForDid } from '@/services/e2ee/device-session';
import { wantsCallKit } from '@/services/push/notify-rules';
import { selectPushChannel } from '@/services/push/push-channels';
import { identityContext } from '@/state/identity-context';
import { loadCachedNotifyPrefs } from '@/state/notify-prefs';
import { kvGet, kvSet } from '@/state/persist';
import { createTokenRegistry, type PushToken } from './create-token-registry';
import { getPushKey, putPushToken } from './push-gateway';

export async function acquirePushToken(): Promise<PushToken | null> {
  const channel = await selectPushChannel();
  const tokens = await channel?.register();
  if (!channel || !tokens) return null;
  const { id: channelId, platform } = channel;
  return { token: tokens.primary, voipToken: tokens.voip, channelId, platform };
}

export const tokenRegistry = createTokenRegistry({
  loadSession: deviceSessionForDid,
  acquireToken: acquirePushToken,
  gateway: { getPushKey, putPushToken },
  currentIdentity: identityContext.currentIdentity,
  now: serverTimeNow,
  kvGet: (key) => kvGet(key).catch(nothingIfDamaged),
  kvSet,
  wantsCallKit: async (did) => wantsCallKit(await loadCachedNotifyPrefs(did)),
});
