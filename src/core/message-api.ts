import type { Did } from '@/lib/did';
import type { MessageCommands } from './message-commands';
import { isCalled, type MessageState } from './message-state';

export type MessageApi = MessageCommands & ReturnType<typeof viewsOf>;

/** How the app reaches its messages. Commands are looked up when called, so they may be bound later. */
export function createMessageApi(state: MessageState): MessageApi {
  return new Proxy(viewsOf(state) as MessageApi, {
    get(views, name: keyof MessageApi) {
      if (name in views) return views[name];
      const command = name as keyof MessageCommands;
      return (...args: unknown[]) => Reflect.apply(state.requireCommand(command), undefined, args);
    },
  });
}

function viewsOf(state: MessageState) {
  const { snapshot, shown, subscribe, isLoaded, isSyncing, hasSynced, subscribeSync } = state;
  return {
    snapshot,
    shown,
    subscribe,
    isLoaded,
    isSyncing,
    hasSynced,
    subscribeSync,
    getConversation: (id: string) => state.conversations.find((entry) => isCalled(entry, id)),
    ownerDid: () => state.ownerDid,
    activeConversationId: () => state.activeConversationId,
    /** The peer of each conversation; groups have an empty one. */
    conversationDids: () => state.conversations.map(({ did }) => did),
    beginMergeBatch: () => state.beginMergeBatch(),
    endMergeBatch: () => state.endMergeBatch(),
    flushMergeBatch: (peers: readonly Did[]) => state.flushMergeBatch(peers),
    setSyncing: (syncing: boolean) => state.setSyncing(syncing),
    markSyncedOnce: () => state.markSyncedOnce(),
    resetSyncStatus: () => state.resetSyncStatus(),
    clearTimeline: () => state.clear(),
  };
}
