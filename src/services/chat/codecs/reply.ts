import { receivedName } from '@/lib/received-name';
import { receivedMessageName, receivedText } from '@/lib/received-values';
import type { MessageRowId } from '@/services/chat/chat-records';
import { frameFields, framePrefix } from './frame';

const REPLY = framePrefix('reply:');

/**
 * The quoted message as part of the reply, so that people who don't have the original can read it
 * too.
 */
export interface ReplyQuote {
  /** Missing if the reply names its message in a way in which none can be named. */
  id?: MessageRowId;
  sender: string;
  digest: string;
}

export function frameReply(text: string, { id, sender, digest }: ReplyQuote): string {
  return REPLY + JSON.stringify({ t: text, q: { i: id, s: sender, d: digest } });
}

export function parseReply(body: string): { text: string; quote: ReplyQuote } | null {
  const { t, q } = frameFields(REPLY, body);
  const { i, s, d } = Object(q) as Record<string, unknown>;
  if (typeof t !== 'string' || typeof i !== 'string') return null;
  const [sender = '', digest = ''] = [receivedName(s), receivedText(d)];
  return { text: t, quote: { id: receivedMessageName(i), sender, digest } };
}

/** Finds the message that `message` replies to, if it is in `messages`. */
export function quotedOf<M extends { text: string }>(
  message: M,
  messages: ReadonlyMap<string, M>,
): M | null {
  const reply = parseReply(message.text);
  return (reply?.quote.id && messages.get(reply.quote.id)) ?? null;
}
