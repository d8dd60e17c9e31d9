import { parseContactCard, parseInviteCard } from './cards';
import { NUL_PREFIX } from './frame';
import { parseMedia } from './media-frame';
import { parseMention } from './mentions';
import { parseReply } from './reply';

const READERS = [parseInviteCard, parseContactCard, parseMedia, parseReply, parseMention];

/**
 * Whether the body is a rich message that this app can't read, because it is damaged or from a
 * newer version. Screens then say so instead of showing its JSON.
 */
export const isUnreadable = (body: string): boolean =>
  body.startsWith(NUL_PREFIX) && !READERS.some((read) => read(body));
