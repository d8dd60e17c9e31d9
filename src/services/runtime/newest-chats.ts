import { logFailure } from '@/lib/errors';
import type { Conversation } from '@/services/chat/chat-records';
import { newestMessage } from '@/services/chat/message-order';
import { messageRuntime } from '@/services/relay/message-runtime';

const MOST_CHATS = 5;

/**
 * Fetches the messages of the few chats that were used last from the stores. Returns the number of
 * new ones, not counting those of groups.
 */
export async function syncNewest(): Promise<number> {
  const usedAt = ({ messages }: Conversation) => newestMessage(messages)?.ts ?? 0;
  const newest = [...messageRuntime.snapshot()].sort((a, b) => usedAt(b) - usedAt(a));
  const noPull = logFailure('[relay-service] one of the newest chats not fetched:');
  const pulls = newest.slice(0, MOST_CHATS).map((chat) => pull(chat).catch(noPull));
  return Math.max(0, ...(await Promise.all(pulls)).map((found) => found ?? 0));
}

async function pull({ did, groupId }: Conversation): Promise<number | null> {
  if (!groupId) return messageRuntime.pullForPush({ peerDid: did });
  await messageRuntime.pullGroupNow(groupId);
  return 0;
}
