import { useEffect, useRef, useState } from 'react';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { parseReply } from '@/services/chat/codecs/reply';
import { findStoredMessage } from '@/state/chats';

/**
 * The messages that can be quoted in this conversation, by id. Only the newest are in memory, so
 * older ones are read from the database. Without the original, a reply could claim any text as its
 * quote.
 */
export function useQuotableMessages({ id, messages }: Conversation) {
  const [older, setOlder] = useState<readonly ChatMessage[]>([]);
  const asked = useRef(new Set<MessageRowId>());

  useEffect(() => {
    const loaded = new Set(messages.map((message) => message.id));
    const quoted = new Set(messages.flatMap(({ text }) => parseReply(text)?.quote.id ?? []));
    const unknown = [...quoted].filter((each) => !loaded.has(each) && !asked.current.has(each));
    if (unknown.length === 0) return;
    for (const each of unknown) asked.current.add(each);
    Promise.all(unknown.map((each) => findStoredMessage(id, each)))
      .then((found) => setOlder((before) => [...before, ...found.filter((each) => each !== null)]))
      .catch(logFailure('[chat] quoted messages could not be read:'));
  }, [id, messages]);

  return new Map([...older, ...messages].map((message) => [message.id, message]));
}
