import type { Did } from '@/lib/did';
import type { InboundCall } from '@/services/relay/dispatch/message-dispatcher';
import type { InboundCallSignal } from './signaling-client';

/** A signal with the message that brought it. */
export type CallEvent = InboundCall['context'] & { signal: InboundCallSignal };

export interface CallEventConsumer {
  /** Whether somebody is there for it. */
  accepts(event: CallEvent): boolean;
  consume(event: CallEvent): Promise<void>;
}

/** "foreign": for another identity than the signed-in one. "buffered": nobody was there for it. */
export type CallIngressResult = 'delivered' | 'foreign' | 'buffered';

/** Where call events of all roads meet. It doesn't know repeats and ended calls yet. */
export function createCallEventIngress() {
  let account: Did | null = null;
  let consumer: CallEventConsumer | undefined;

  return {
    activateAccount(did: Did): void {
      account = did;
    },
    deactivate(): void {
      account = null;
    },
    bind(next: CallEventConsumer): void {
      consumer = next;
    },

    async accept(event: CallEvent): Promise<CallIngressResult> {
      if (event.accountDid !== account) return 'foreign';
      // The journal keeps the message, and brings it again.
      if (!consumer?.accepts(event)) return 'buffered';
      await consumer.consume(event);
      return 'delivered';
    },
  };
}

export const callEventIngress = createCallEventIngress();
