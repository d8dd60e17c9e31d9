import type { ChatMessage } from '@/services/chat/chat-records';
import {
  type ContactCardPayload,
  type InviteCardPayload,
  parseContactCard,
  parseInviteCard,
} from '@/services/chat/codecs/cards';
import { type MediaFrame, mediaFrameItems, parseMedia } from '@/services/chat/codecs/media-frame';
import { type MentionSpan, parseMention } from '@/services/chat/codecs/mentions';
import { parseReply, type ReplyQuote } from '@/services/chat/codecs/reply';
import { isUnreadable } from '@/services/chat/codecs/unreadable';

/** The form in which a message is drawn. */
export type BubbleKind =
  | { kind: 'invite'; card: InviteCardPayload }
  | { kind: 'contact'; card: ContactCardPayload }
  | { kind: 'undecryptable' | 'unreadable' }
  | { kind: 'voice' | 'file' | 'album'; frame: MediaFrame }
  /**
   * One picture or video. `frame` is null if the message's text doesn't describe it, so that only
   * the local file can be shown.
   */
  | { kind: 'media'; frame: MediaFrame | null }
  | { kind: 'text'; body: string; quote?: ReplyQuote; mentions?: MentionSpan[] };

export function bubbleKind({
  text,
  undecryptable,
  mediaUri,
}: Pick<ChatMessage, 'text' | 'undecryptable' | 'mediaUri'>): BubbleKind {
  if (undecryptable) return { kind: 'undecryptable' };
  const invite = parseInviteCard(text);
  if (invite) return { kind: 'invite', card: invite };
  const contact = parseContactCard(text);
  if (contact) return { kind: 'contact', card: contact };

  const frame = parseMedia(text);
  if (frame) return { kind: frameKind(frame), frame };
  if (mediaUri) return { kind: 'media', frame };

  if (isUnreadable(text)) return { kind: 'unreadable' };
  const reply = parseReply(text);
  if (reply) return { kind: 'text', body: reply.text, quote: reply.quote };
  const mention = parseMention(text);
  return { kind: 'text', body: mention?.text ?? text, mentions: mention?.mentions };
}

function frameKind(frame: MediaFrame): 'voice' | 'file' | 'album' | 'media' {
  const { mediaType, caption } = frame;
  if (mediaType === 'voice' || mediaType === 'file') return mediaType;
  const isPicture = mediaType === 'image' || mediaType === 'video';
  return isPicture && (caption || mediaFrameItems(frame).length > 1) ? 'album' : 'media';
}
