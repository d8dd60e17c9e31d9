import { NUL_PREFIX } from './frame';
import { frameMention, parseMention, remapMentions } from './mentions';
import { frameReply, parseReply } from './reply';

/** The text that the author typed. Empty if the body is media or a card. */
export function ownTextOf(body: string): string {
  if (!body.startsWith(NUL_PREFIX)) return body;
  return parseReply(body)?.text ?? parseMention(body)?.text ?? '';
}

/**
 * Replaces the text that the author typed, and keeps the rest of the message, such as a quote. A
 * blank text is returned as it is, because `editMessage` ignores it.
 */
export function withOwnText(body: string, typed: string): string {
  const text = typed.trim();
  if (text === '') return typed;
  if (text === ownTextOf(body)) return body;

  const reply = parseReply(body);
  if (reply) return frameReply(text, reply.quote);
  const mention = parseMention(body);
  if (!mention) return typed;
  return frameMention(text, remapMentions(mention.text, text, mention.mentions));
}
