import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { GroupMessageDoors } from '@/services/relay/groups/keys/group-key-flows';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import { createKeyAnswers } from './key-answers';
import { createKeyGiving } from './key-giving';
import { createKeyIngest } from './key-ingest';
import { createKeyRecovery } from './key-recovery';
import { createKeyRequests } from './key-requests';

/** Sends, requests and receives the keys of normal groups, in messages to single members. */
export function createNormalKeyFlows(
  ports: GroupFlowPorts,
  messages: GroupMessageDoors,
  recoveries: KeyRecoveries,
) {
  const requests = createKeyRequests(ports);
  const giving = createKeyGiving(ports, messages);
  const recovery = createKeyRecovery(ports, messages, { recoveries, requests, giving });
  const ingest = createKeyIngest(ports, messages, { recoveries, requests, giving, recovery });
  const { account, announcements, chats, groupStore, lookUpNameForOthers } = ports;
  const onGroupKeyReq = createKeyAnswers({
    account,
    announcements,
    chats,
    groupStore,
    lookUpNameForOthers,
    broadcastGroupSystem: messages.broadcastGroupSystem,
    giving,
    recoveries,
    recovery,
  });
  const { giveLater, replaceHearsay, ...recovering } = recovery;

  return {
    ...recovering,
    ...ingest,
    onGroupKeyReq,
    async distributeGroupKey(
      ...distribution: Parameters<typeof giving.distributeGroupKey>
    ): Promise<void> {
      await giving.distributeGroupKey(...distribution);
      void giveLater(distribution[0]);
    },
    async admitMembers(...admission: Parameters<typeof giving.admitMembers>): Promise<void> {
      const session = account.session();
      if (session) await replaceHearsay(session, admission[0]);
      await giving.admitMembers(...admission);
      void giveLater(admission[0]);
    },
  };
}
