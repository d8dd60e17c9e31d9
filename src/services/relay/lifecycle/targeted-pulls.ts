import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { groupAddr } from '@/services/relay/addresses';
import type { GroupFlows } from '@/services/relay/groups/group-flows';
import type { OfflinePulls } from '@/services/relay/sync/offline-pulls';
import { createOfflineSync, type OfflineSync } from '@/services/relay/sync/offline-sync';
import type * as GroupStore from '@/state/groups';

export interface TargetedPullPorts {
  groups: Pick<GroupFlows, 'pullGroup' | 'waitsForKey'>;
  groupStore: Pick<typeof GroupStore, 'getMyGroupIds'>;
  pulls: Pick<OfflinePulls, 'chatsRead' | 'pullPeer' | 'syncMerged'>;
}

interface Surroundings {
  /** The signed-in device. Null while messaging doesn't run. */
  session(): DeviceSession | null;
  isStopping(): boolean;
  /** Fetches the new messages of all peers and groups. */
  offlineSync: OfflineSync;
}

export type PushTarget = { peerDid: Did } | { groupAddrHex: string };

/** Fetches the messages of a single conversation, for example because a push has announced one. */
export function createTargetedPulls(
  { groups, groupStore, pulls }: TargetedPullPorts,
  surroundings: Surroundings,
) {
  const { session, isStopping, offlineSync } = surroundings;
  const running = new Map<string, OfflineSync>();

  async function pullPeer(peer: Did, own: DeviceSession): Promise<number> {
    await pulls.chatsRead(own);
    const before = pulls.syncMerged;
    const isAll = await pulls.pullPeer(peer, did16(own.did), 'high');
    // The number of new messages, or -1 if some may still be missing. A full sync may have reset
    // the counter meanwhile, so the difference can be negative.
    return isAll ? Math.max(pulls.syncMerged - before, 0) : -1;
  }

  function findGroup(addressHex: string): string | undefined {
    const isIt = (id: string) => bytesToHex(groupAddr(hexToBytes(id))) === addressHex;
    return groupStore.getMyGroupIds().find(isIt);
  }

  /**
   * Fetches the conversation that a push names. Returns the number of new messages (always 0 for a
   * group), -1 if some may still be missing, or null if a full sync is needed, because messaging
   * doesn't run or the group is unknown. While a full sync runs, it fetches nothing and returns -1,
   * unless `afterCurrent` is set.
   */
  async function pullForPush(
    target: PushTarget,
    { afterCurrent = false }: { afterCurrent?: boolean } = {},
  ): Promise<number | null> {
    const own = session();
    if (!own) return null;
    if (isStopping() || (offlineSync.busy && !afterCurrent)) return -1;

    const groupId = 'groupAddrHex' in target ? findGroup(target.groupAddrHex) : undefined;
    if ('groupAddrHex' in target && !groupId) return null;
    const pull = async (): Promise<number> => {
      if ('peerDid' in target) return pullPeer(target.peerDid, own);
      const isRead = !!groupId && (await groups.pullGroup(groupId));
      return isRead && !(await groups.waitsForKey(groupId)) ? 0 : -1;
    };
    if (!afterCurrent) return pull();

    const key = 'peerDid' in target ? `peer:${didHex(target.peerDid)}` : `group:${groupId}`;
    const inTurn = running.get(key) ?? createOfflineSync(pull);
    running.set(key, inTurn);
    return inTurn.run(true);
  }

  return {
    pullForPush,

    /** Pulls the peer's messages, and decrypts them before those of other pulls. */
    async pullPeerNow(peer: Did): Promise<void> {
      const own = session();
      if (!own || !peer) return;
      await pulls
        .pullPeer(peer, did16(own.did), 'high')
        .catch(logFailure('[relay-service] 定向拉取失败(退回全量同步):'));
    },

    async pullGroupNow(groupId: string): Promise<void> {
      if (!session() || !groupId) return;
      const group = groupId.slice(0, 8);
      await groups
        .pullGroup(groupId)
        .catch(logFailure('[relay-service] 定向拉群失败(退回全量同步):', { group }));
    },

    reset(): void {
      for (const pull of running.values()) pull.reset();
      running.clear();
    },
  };
}
