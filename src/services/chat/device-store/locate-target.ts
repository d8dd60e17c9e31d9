import { createSnapshot } from '@/lib/snapshot';
import type { MessageRowId } from '@/services/chat/chat-records';

/** The message to which an open conversation should scroll. */
export interface LocateTarget {
  convId: string;
  msgId: MessageRowId;
  /** Increases with each `requestLocate`, so that the chat can scroll to the same message again. */
  nonce: number;
}

export function createLocateTarget() {
  const target = createSnapshot<LocateTarget | null>(null);
  return {
    subscribeLocateTarget: target.subscribe,
    getLocateTarget: target.get,

    requestLocate(convId: string, msgId: MessageRowId): void {
      target.set({ convId, msgId, nonce: (target.get()?.nonce ?? 0) + 1 });
    },
  };
}
