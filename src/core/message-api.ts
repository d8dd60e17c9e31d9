import type { Did } from '@/lib/did';
import type { MessageCommands } from './message-commands';
import { isCalled, type MessageState } from './message-state';

export type MessageApi = MessageCommands & ReturnType<typeof viewsOf>;

/**
 * How the app reads and changes its messages. Each command is looked up when it is called, so
 * services may register theirs later.
 */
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
    /** The DID of each conversation's peer. It is empty for groups. */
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
