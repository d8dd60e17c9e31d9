import { messageOf } from '@/lib/errors';
import { checkErr, subscribeError, type WakuNativeModule } from './waku-native';

const TIMEOUT_MS = 10_000;

/** A relay that says no may mean it; one that can't be asked may be gone. */
export interface Refusal {
  kind: 'rejected' | 'threw';
  reason: string;
}

/** Asks a relay for what comes on a topic. */
export function createWakuFilter(node: WakuNativeModule, pubsubTopic: string) {
  const filterOf = (topic: string) => JSON.stringify({ pubsubTopic, contentTopics: [topic] });

  return {
    /** Nothing when the relay took the topic. */
    async subscribe(topic: string, relay: string): Promise<Refusal | undefined> {
      try {
        const answer = await node.filterSubscribe(filterOf(topic), relay, TIMEOUT_MS);
        const reason = subscribeError(answer);
        return reason === undefined ? undefined : { kind: 'rejected', reason };
      } catch (error) {
        return { kind: 'threw', reason: messageOf(error) };
      }
    },

    async unsubscribe(topic: string, relay: string): Promise<void> {
      checkErr(await node.filterUnsubscribe(filterOf(topic), relay, TIMEOUT_MS));
    },
  };
}
