import { parseContactCard, parseInviteCard } from './cards';
import { NUL_PREFIX } from './frame';
import { parseMedia } from './media-frame';
import { parseMention } from './mentions';
import { parseReply } from './reply';

/**
 * Matches long rows of combining marks, which are shortened. A stranger's text can consist of
 * nothing else, and normalising it would take time that grows with the square of their number.
 */
const TOO_MANY_MARKS = /(\p{M}{30})\p{M}+/gu;

/**
 * The part of a message that people search for, with composed letters: some systems write "é" as
 * two characters.
 */
export function searchableText(body: string): string {
  const text = body.startsWith(NUL_PREFIX) ? framedText(body) : body;
  return text.replace(TOO_MANY_MARKS, '$1').normalize('NFC').trim();
}

function framedText(body: string): string {
  const media = parseMedia(body);
  if (media) return [media.caption, media.name].filter(Boolean).join(' ');

  const contact = parseContactCard(body);
  if (contact) return contact.name ?? '';

  const { name: groupName } = parseInviteCard(body) ?? {};
  return groupName ?? parseReply(body)?.text ?? parseMention(body)?.text ?? '';
}
