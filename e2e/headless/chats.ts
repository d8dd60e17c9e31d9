import type { Did } from '@/lib/did';
import { messageRuntime } from '@/services/relay/message-runtime';
import * as chats from '@/state/chats';

// What the chat screens do.

/** Gives the conversation's id. */
export function write(peer: Did, text: string): string {
  const id = chats.addConversation(peer);
  chats.sendMessage(id, text);
  return id;
}

/** The talk with the peer, oldest first. */
export const talk = (peer: Did) =>
  chats.getConversations().find(({ did }) => did === peer)?.messages ?? [];

/** Gives how many messages have come. */
export const sync = () => messageRuntime.syncOffline({ afterCurrent: true });
