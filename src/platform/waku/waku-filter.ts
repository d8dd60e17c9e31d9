import { messageOf } from '@/lib/errors';
import { checkErr, subscribeError, type WakuNativeModule } from './waku-native';

const TIMEOUT_MS = 10_000;

/**
 * Why a subscription failed: "rejected" means that the relay refused it or didn't answer, "threw"
 * that this device's relay client failed.
 */
export interface Refusal {
  kind: 'rejected' | 'threw';
  reason: string;
}

/** Subscribes to topics at a relay, which then sends their messages. */
export function createWakuFilter(node: WakuNativeModule, pubsubTopic: string) {
  const filterOf = (contentTopics: readonly string[]) =>
    JSON.stringify({ pubsubTopic, contentTopics });

  return {
    /** Resolves to `undefined` if the relay has accepted the subscriptions. */
    async subscribe(topics: readonly string[], relay: string): Promise<Refusal | undefined> {
      try {
        const answer = await node.filterSubscribe(filterOf(topics), relay, TIMEOUT_MS);
        const reason = subscribeError(answer);
        return reason === undefined ? undefined : { kind: 'rejected', reason };
      } catch (error) {
        return { kind: 'threw', reason: messageOf(error) };
      }
    },

    async unsubscribe(topic: string, relay: string): Promise<void> {
      checkErr(await node.filterUnsubscribe(filterOf([topic]), relay, TIMEOUT_MS));
    },
  };
}
