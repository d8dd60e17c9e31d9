import { parseContactCard, parseInviteCard } from './cards';
import { NUL_PREFIX } from './frame';
import { parseMedia } from './media-frame';
import { parseMention } from './mentions';
import { parseReply } from './reply';

const READERS = [parseInviteCard, parseContactCard, parseMedia, parseReply, parseMention];

/**
 * Whether the body is a rich message that no reader takes: a damaged one, or one of a newer version.
 * Screens say so, as its JSON is nothing that people should see.
 */
export const isUnreadable = (body: string): boolean =>
  body.startsWith(NUL_PREFIX) && !READERS.some((read) => read(body));
