import { serverTimeNow } from '@/core/server-clock';
import { nothingIfDamaged } from '@/lib/errors';
import { hasPushService } from '@/platform/push/firebase-messaging';
import { setPushAccountContext } from '@/platform/push/push-account-context';
import { selectPushChannel } from '@/services/push/push-channels';
import { identityContext } from '@/state/identity-context';
import { kvGet, kvSet } from '@/state/persist';
import { createPushLifecycle } from './create-push-lifecycle';
import { tokenRegistry } from './token-registry';

const lifecycle = createPushLifecycle({
  registry: tokenRegistry,
  currentIdentity: identityContext.currentIdentity,
  setPushAccountContext,
  async subscribeTokenRefresh(listener) {
    const channel = await selectPushChannel();
    if (!channel) return null;
    console.log(`[push] 已订阅 ${channel.id} 的 token 换发`);
    return channel.onTokenRefresh(listener);
  },
  kvGet: (key) => kvGet(key).catch(nothingIfDamaged),
  kvSet,
  now: serverTimeNow,
});

export const { watchForegroundPushRetry } = lifecycle;

// Without a push service, no store has a token of this device, so there is nothing to register or
// delete.

export const bindPushAccount: typeof lifecycle.bindPushAccount = hasPushService
  ? lifecycle.bindPushAccount
  : async () => {};

export const unbindPushAccount: typeof lifecycle.unbindPushAccount = hasPushService
  ? lifecycle.unbindPushAccount
  : async () => 'done';
