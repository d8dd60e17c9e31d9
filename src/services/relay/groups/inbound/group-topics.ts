import { hexToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { displayTime } from '@/services/chat/display-time';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { groupAddr } from '@/services/relay/addresses';
import { decodeOrLog } from '@/services/relay/dispatch/received-message';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { GroupKeyFlows } from '@/services/relay/groups/keys/group-key-flows';
import { groupTopic } from '@/services/relay/topics';
import { decodeMessage } from '@/services/wire/relay-codec';
import type { LiveIntake } from './intake';
import type { NormalIntake } from './normal-intake';
import type { PrivacyIntake } from './privacy-intake';

/**
 * Live messages that are older than this are fetched from the store instead. Anybody can publish an
 * old message again, while the store gives each message only once.
 */
const LIVE_FOR_MS = 5 * 60_000;

interface GroupTopicsPorts extends Pick<GroupFlowPorts, 'account' | 'chatStore' | 'groupStore'> {
  keys: Pick<GroupKeyFlows, 'clearKeyRecovery'>;
  normal: Pick<NormalIntake, 'takeLive'>;
  privacy: Pick<PrivacyIntake, 'takeLive'>;
  askStore(groupId: string): Promise<void>;
}

/** Listens to the user's groups on the relay. */
export function createGroupTopics(ports: GroupTopicsPorts) {
  const { account, chatStore, groupStore, keys, normal, privacy } = ports;
  const endings = new Map<string, () => void>();

  function end(groupId: string): void {
    try {
      endings.get(groupId)?.();
    } catch (error) {
      logFailure('[relay-service] 退订群 topic 失败(忽略):')(error);
    }
    endings.delete(groupId);
  }

  async function take(groupId: string, payload: Uint8Array): Promise<LiveIntake> {
    const [session, deps] = [account.session(), account.deps()];
    if (!session || !deps || !(await account.waitForBlockList(session))) return 'taken';
    if (!(await chatStore.waitForLocalAccountData(session.did))) return 'taken';
    await account.visibleFromReady();
    const message = decodeOrLog(() => decodeMessage(payload), logNoMessage);
    if (!message || !equals(message.receiver, groupAddr(hexToBytes(groupId)))) return 'taken';
    if (displayTime(message) < serverTimeNow() - LIVE_FOR_MS) return 'ask';
    if (message.sender.length > 0) return normal.takeLive(groupId, message, { session, deps });
    const identity = await getGk(session.did, groupId);
    return identity ? privacy.takeLive(message, { session, groupId, identity }) : 'taken';
  }

  async function listen(groupId: string, payload: Uint8Array): Promise<void> {
    const log = logFailure('[relay-service] onIncomingGroup 失败:', { group: groupId.slice(0, 8) });
    const outcome = await take(groupId, payload).catch(log);
    if (outcome !== 'taken') await ports.askStore(groupId);
  }

  return {
    /**
     * Listens to the groups that the user has joined, and no longer to those that they have left.
     */
    refreshGroupSubs(): void {
      const transport = account.transport();
      if (!transport || !account.isConnected()) return;
      const groupIds = new Set(groupStore.getMyGroupIds());
      for (const groupId of groupIds) {
        if (endings.has(groupId)) continue;
        const topic = groupTopic(groupAddr(hexToBytes(groupId)));
        endings.set(
          groupId,
          transport.subscribe(topic, (payload) => void listen(groupId, payload)),
        );
        console.log('[relay-service] 订阅群 topic', groupId.slice(0, 8));
      }
      for (const groupId of [...endings.keys()].filter((id) => !groupIds.has(id))) {
        end(groupId);
        keys.clearKeyRecovery(groupId);
        console.log('[relay-service] 退订群 topic(不在 my-groups)', groupId.slice(0, 8));
      }
    },

    releaseGroupSubscriptions(): void {
      for (const groupId of [...endings.keys()]) end(groupId);
    },
  };
}

const logNoMessage = logFailure('[relay-service] 群 topic 上的字节无法解析,丢弃:');
