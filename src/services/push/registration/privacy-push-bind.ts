import { serverTimeNow } from '@/core/server-clock';
import { didHex } from '@/lib/did';
import { nothingIfDamaged } from '@/lib/errors';
import { deviceSessionForDid } from '@/services/e2ee/device-session';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { watchReturn } from '@/services/runtime/watch-return';
import { swarmLookup } from '@/services/store/swarm-lookup';
import { getConversations } from '@/state/chats';
import { getMyGroup, subscribeMyGroups } from '@/state/groups';
import { kvGet, kvSet } from '@/state/persist';
import { createPrivacyPushBind } from './create-privacy-push-bind';
import { devTagFor } from './device-tag';
import { getPushKey, putPushBind } from './push-gateway';
import { acquirePushToken, tokenRegistry } from './token-registry';

export const { followPrivateGroups } = createPrivacyPushBind({
  groups: {
    // Asks the conversations, because the list of groups doesn't tell which groups are private.
    privateGroupIds: () =>
      getConversations().flatMap(({ kind, groupId }) =>
        kind === 'privacy' && groupId && getMyGroup(groupId) ? [groupId] : [],
      ),
    subscribe: subscribeMyGroups,
  },
  isCurrent: tokenRegistry.isCurrent,
  watchReturn,
  subscribeRegistration: tokenRegistry.subscribeRegistration,
  getGk,
  devTagFor,
  acquireToken: acquirePushToken,
  gateway: { getPushKey, putPushBind },
  homeHintOf: async (did) => (await swarmLookup('receiver', didHex(did))).shard_id,
  deviceIdOf: async (did) => (await deviceSessionForDid(did))?.deviceId ?? null,
  now: serverTimeNow,
  kvGet: (key) => kvGet(key).catch(nothingIfDamaged),
  kvSet,
});
