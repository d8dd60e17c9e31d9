import { type ReactNode, useContext } from 'react';
import { Platform, StyleSheet, Text } from 'react-native';
import { logFailure } from '@/lib/errors';
import { linkifySegments } from '@/lib/linkify';
import { openUrl } from '@/platform/linking';
import type { MentionSpan } from '@/services/chat/codecs/mentions';
import { FontFamily } from '@/theme/tokens';
import { renderFluentEmojiText } from './fluent-emoji';
import { MessageLongPress } from './long-press';

export const BODY_EMOJI_SIZE = 20;
export const LINK_COLOR = '#175CD3';
export const MENTION_COLOR = '#6366F1';

/**
 * On phones these characters keep a link from being drawn backwards, which could make it look like
 * one to another site. Browsers have `dir` for that, and would copy the characters with the link.
 */
const [LEFT_TO_RIGHT, END] = Platform.OS === 'web' ? ['', ''] : ['\u2066', '\u2069'];

interface MentionSegment {
  text: string;
  /** The mentioned person. Undefined for plain text. */
  did?: string;
}

/**
 * Splits a message into texts, emoji pictures, links and mentions, to be put into a text component.
 */
export function renderLinkedBody(
  body: string,
  mentions: readonly MentionSpan[] = [],
  onMentionPress?: (did: string) => void,
  emojiSize = BODY_EMOJI_SIZE,
): ReactNode {
  const pieces = mentionSegments(body, mentions).flatMap(({ text, did }, index) =>
    did === undefined ? (
      plainPieces(text, `${index}`, emojiSize)
    ) : (
      <Mention key={`mention-${index}`} onPress={onMentionPress && (() => onMentionPress(did))}>
        {renderFluentEmojiText(text, emojiSize, 'emoji')}
      </Mention>
    ),
  );
  return pieces.length === 1 ? pieces[0] : pieces;
}

/**
 * Splits a text into mentions and the text between them. If two mentions overlap, the first one
 * counts.
 */
export function mentionSegments(text: string, spans: readonly MentionSpan[]): MentionSegment[] {
  const segments: MentionSegment[] = [];
  let end = 0;
  for (const span of [...spans].sort((a, b) => a.start - b.start)) {
    if (span.start < end) continue;
    if (span.start > end) segments.push({ text: text.slice(end, span.start) });
    segments.push({ text: text.slice(span.start, span.end), did: span.did });
    end = span.end;
  }
  if (end < text.length) segments.push({ text: text.slice(end) });
  return segments;
}

const plainPieces = (text: string, key: string, emojiSize: number): ReactNode[] =>
  linkifySegments(text).flatMap((segment, index) =>
    segment.url ? (
      <Link key={`${key}-link-${index}`} url={segment.url}>
        {segment.text}
      </Link>
    ) : (
      renderFluentEmojiText(segment.text, emojiSize, `${key}-${index}`)
    ),
  );

const Link = ({ url, children }: { url: string; children: string }) => (
  <Text
    role="link"
    // Makes this a real link in browsers, so that it can be copied and reached by keyboard.
    {...{ href: url, dir: 'ltr' }}
    onLongPress={useContext(MessageLongPress)}
    onPress={(event) => {
      event.preventDefault();
      openUrl(url).catch(logFailure('[link] 打开失败:'));
    }}
    style={styles.link}
  >
    {LEFT_TO_RIGHT + children + END}
  </Text>
);

interface MentionProps {
  onPress?: () => void;
  children: ReactNode;
}

function Mention({ onPress, children }: MentionProps) {
  const onLongPress = useContext(MessageLongPress);
  return (
    <Text onLongPress={onPress && onLongPress} onPress={onPress} style={styles.mention}>
      {children}
    </Text>
  );
}

const styles = StyleSheet.create({
  link: { color: LINK_COLOR },
  mention: { color: MENTION_COLOR, fontFamily: FontFamily.medium },
});
