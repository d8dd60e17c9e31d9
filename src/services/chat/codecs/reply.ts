import { receivedText } from '@/lib/received-values';
import { frameFields, framePrefix } from './frame';

const REPLY = framePrefix('reply:');

/**
 * The quoted message as part of the reply, so that people who don't have the original can read it
 * too.
 */
export interface ReplyQuote {
  id: string;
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
  const [sender = '', digest = ''] = [s, d].map((text) => receivedText(text));
  return { text: t, quote: { id: i, sender, digest } };
}

/** Finds the message that `message` replies to, if it is in `messages`. */
export function quotedOf<M extends { text: string }>(
  message: M,
  messages: ReadonlyMap<string, M>,
): M | null {
  const reply = parseReply(message.text);
  return (reply && messages.get(reply.quote.id)) ?? null;
}
