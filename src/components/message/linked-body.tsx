import type { ReactNode } from 'react';
import { StyleSheet, Text } from 'react-native';
import { linkifySegments } from '@/lib/linkify';
import { openUrl } from '@/platform/linking';
import type { MentionSpan } from '@/services/chat/codecs/mentions';
import { FontFamily } from '@/theme/tokens';
import { renderFluentEmojiText } from './fluent-emoji';

export const BODY_EMOJI_SIZE = 20;
export const LINK_COLOR = '#175CD3';
export const MENTION_COLOR = '#6366F1';

interface MentionSegment {
  text: string;
  /** Who is mentioned. */
  did?: string;
}

/** Texts, pictures, links and mentions to put into a text component. */
export function renderLinkedBody(
  body: string,
  mentions: readonly MentionSpan[] = [],
  onMentionPress?: (did: string) => void,
): ReactNode {
  const pieces = mentionSegments(body, mentions).flatMap(({ text, did }, index) =>
    did === undefined ? (
      plainPieces(text, `${index}`)
    ) : (
      <Text
        key={`mention-${index}`}
        onPress={onMentionPress && (() => onMentionPress(did))}
        style={styles.mention}
      >
        {renderFluentEmojiText(text, BODY_EMOJI_SIZE, 'emoji')}
      </Text>
    ),
  );
  return pieces.length === 1 ? pieces[0] : pieces;
}

/** Cuts a text into mentions and what stands between them. Of two that overlap, the first counts. */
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

const plainPieces = (text: string, key: string): ReactNode[] =>
  linkifySegments(text).flatMap((segment, index) =>
    segment.url ? (
      <Link key={`${key}-link-${index}`} url={segment.url}>
        {segment.text}
      </Link>
    ) : (
      renderFluentEmojiText(segment.text, BODY_EMOJI_SIZE, `${key}-${index}`)
    ),
  );

function Link({ url, children }: { url: string; children: string }) {
  return (
    <Text
      role="link"
      // Makes it a real link in browsers, which can be reached by the keyboard and copied.
      {...{ href: url }}
      onPress={(event) => {
        event.preventDefault();
        openUrl(url).catch((error) => {
          console.warn('[link] 打开失败:', error instanceof Error ? error.message : error);
        });
      }}
      style={styles.link}
    >
      {children}
    </Text>
  );
}

const styles = StyleSheet.create({
  link: { color: LINK_COLOR },
  mention: { color: MENTION_COLOR, fontFamily: FontFamily.medium },
});
