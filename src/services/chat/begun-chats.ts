import type { Conversation } from './chat-records';
import { insertLoaded } from './message-order';
import { withUnread } from './unread';

/**
 * Joins the stored conversations with those that began while the database was read: the user may
 * have opened one, and a push, a call or the relay may have brought messages.
 */
export function joinBegun(
  stored: readonly Conversation[],
  begun: readonly Conversation[],
): Conversation[] {
  const added = begun.filter((entry) => !stored.some((other) => isSameChat(entry, other)));
  const joined = stored.map((conversation) => {
    const twin = begun.find((entry) => isSameChat(entry, conversation));
    return twin ? join(conversation, twin) : conversation;
  });
  return [...added, ...joined];
}

function join(stored: Conversation, begun: Conversation): Conversation {
  const known = new Set(stored.messages.map(({ id }) => id));
  const messages = begun.messages
    .filter(({ id }) => !known.has(id))
    .reduce(
      (held, message) => insertLoaded({ ...stored, messages: held }, message),
      stored.messages,
    );
  const lastReadTs = Math.max(stored.lastReadTs ?? 0, begun.lastReadTs ?? 0);
  return withUnread({ ...stored, begunAs: begun.id, messages, lastReadTs });
}

const isSameChat = (a: Conversation, b: Conversation): boolean =>
  a.did === b.did && a.groupId === b.groupId;
