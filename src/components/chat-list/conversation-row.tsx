import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import {
  IconFile16,
  IconImage16,
  IconMute14,
  IconPin16,
  IconReceiptTick,
  IconVideo16,
  IconVoice16,
} from '@/components/icons';
import { DigestText } from '@/components/message/digest-text';
import { FailDisc } from '@/components/message/fail-disc';
import { AppText } from '@/components/ui/app-text';
import type { AppTextProps } from '@/components/ui/app-text-base';
import { useT } from '@/i18n/i18n';
import { badgeCount } from '@/lib/badge-count';
import {
  PREVIEW_ICON_COLOR,
  PREVIEW_ICON_GAP,
  PREVIEW_ICON_SIZE,
} from '@/services/chat/view/message-labels';
import {
  DRAFT_PREFIX,
  MENTION_BADGE_COLOR,
  MENTION_BADGE_TEXT,
  previewPrefixOf,
} from '@/services/chat-list/draft-preview';
import { C, R, S, Skeleton, T } from '@/theme/tokens';

export const CONV_ROW_HEIGHT = Skeleton.conversationRow.height;

/**
 * The longest part of a message that a row draws. No screen shows more in one line, and drawing a
 * very long message would be slow.
 */
const PREVIEW_MAX = 200;

const PREVIEW_ICONS = {
  image: IconImage16,
  video: IconVideo16,
  voice: IconVoice16,
  file: IconFile16,
};

interface PreviewProps {
  preview: string;
  /** Whether a person wrote the preview, which then isn't translated. */
  previewRaw: boolean;
  /** The name of the last message's author, with a colon. */
  previewPrefix?: string;
  previewIcon?: keyof typeof PREVIEW_ICONS;
  mentionedMe: boolean;
  hasDraft: boolean;
}

interface MarkProps {
  time?: string;
  muted: boolean;
  pinned: boolean;
  unread: number;
  hasUnsent: boolean;
  readReceipt: boolean;
}

export interface ConversationRowProps extends PreviewProps, MarkProps {
  avatar: ReactNode;
  title: string;
}

/** The content of a row in the chat list. `RowShell` handles taps and swipes. */
export function ConversationRow({ avatar, title, ...row }: ConversationRowProps) {
  return (
    <View style={styles.row}>
      {avatar}
      <View style={styles.body}>
        <AppText raw numberOfLines={1} style={styles.title}>
          {title}
        </AppText>
        {row.previewIcon ? <MediaPreview {...row} /> : <TextPreview {...row} />}
      </View>
      <Marks {...row} />
    </View>
  );
}

function TextPreview({ preview, previewRaw, previewPrefix, ...marks }: PreviewProps) {
  const prefix = previewPrefixOf(marks);
  return (
    <AppText raw={previewRaw} numberOfLines={1} style={styles.preview}>
      {prefix === 'draft' && <AppText style={styles.draft}>{DRAFT_PREFIX}</AppText>}
      {prefix === 'mention' && <MentionBadge />}
      {prefix !== 'draft' && previewPrefix}
      {preview.slice(0, PREVIEW_MAX)}
    </AppText>
  );
}

function MediaPreview({
  preview,
  previewPrefix,
  previewIcon = 'file',
  mentionedMe,
  hasDraft,
}: PreviewProps) {
  const Icon = PREVIEW_ICONS[previewIcon];
  return (
    <View style={styles.media}>
      {mentionedMe && <MentionBadge numberOfLines={1} style={styles.shrinks} />}
      {previewPrefix && !hasDraft ? (
        <AppText raw numberOfLines={1} style={[styles.preview, styles.shrinks]}>
          {withBlank(previewPrefix)}
        </AppText>
      ) : null}
      <Icon size={PREVIEW_ICON_SIZE} color={PREVIEW_ICON_COLOR} />
      <View style={styles.caption}>
        <DigestText isFile={previewIcon === 'file'} style={styles.preview}>
          {preview}
        </DigestText>
      </View>
    </View>
  );
}

/**
 * The mark in front of a preview in which the user is mentioned. The space after it is added here,
 * because most translations lack it.
 */
function MentionBadge({ style, ...props }: AppTextProps) {
  const text = useT()(MENTION_BADGE_TEXT).trimEnd();
  return (
    <AppText raw {...props} style={[styles.mention, style]}>
      {withBlank(`${text} `)}
    </AppText>
  );
}

/** Makes the space at the end a non-breaking one, because browsers drop a normal space there. */
const withBlank = (text: string): string => text.replace(/ $/, '\u00a0');

function Marks({ time, muted, pinned, unread, hasUnsent, readReceipt }: MarkProps) {
  const t = useT();
  return (
    <View style={styles.marks}>
      <View style={styles.marksTop}>
        {hasUnsent && (
          <View role="img" aria-label={t('发送失败')}>
            <FailDisc />
          </View>
        )}
        {muted && <IconMute14 color={C.textTertiary} />}
        {readReceipt && (
          <View role="img" aria-label={t('已读')}>
            <IconReceiptTick double color={C.inkAccent} />
          </View>
        )}
        {time ? (
          <AppText raw numberOfLines={1} style={styles.time}>
            {time}
          </AppText>
        ) : null}
      </View>
      <View style={styles.marksBottom}>
        {pinned && <IconPin16 color={C.inkAccent} />}
        {unread > 0 && (
          <View style={[styles.badge, muted && styles.mutedBadge]}>
            {/* A larger line wouldn't fit into the badge, and an iPhone would leave it out. */}
            <AppText raw maxFontSizeMultiplier={1.25} style={styles.count}>
              {badgeCount(unread)}
            </AppText>
          </View>
        )}
        {!pinned && unread <= 0 && <View style={styles.noBadge} />}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: CONV_ROW_HEIGHT,
    paddingHorizontal: Skeleton.conversationRow.paddingHorizontal,
  },
  body: { flex: 1, gap: S.xs, minWidth: 0 },
  title: { ...T.itemTitle, color: C.ink },
  preview: { ...T.hint, color: C.textPreview, lineHeight: 20 },
  draft: { ...T.hint, color: '#E5484D', lineHeight: 20 },
  mention: { ...T.bodyMedium, color: MENTION_BADGE_COLOR, lineHeight: 20 },
  media: { alignItems: 'center', flexDirection: 'row' },
  /**
   * The author's name and the mark for a mention shrink in a narrow row, so that the text after the
   * preview's icon stays visible.
   */
  shrinks: { flexShrink: 1 },
  caption: { flex: 1, marginLeft: PREVIEW_ICON_GAP, minWidth: 60 },
  marks: { alignItems: 'flex-end', gap: S.xs },
  marksTop: { alignItems: 'center', flexDirection: 'row', gap: S.xs, height: 22 },
  marksBottom: { alignItems: 'center', flexDirection: 'row', gap: S.xs, height: 20 },
  time: { ...T.tiny, color: C.textTertiary },
  badge: {
    alignItems: 'center',
    backgroundColor: C.danger,
    borderRadius: R.pill,
    height: 18,
    justifyContent: 'center',
    minWidth: 18,
    paddingHorizontal: 5,
  },
  mutedBadge: { backgroundColor: C.textTertiary },
  count: { ...T.labelMedium, color: C.white },
  noBadge: { height: 8, width: 8 },
});
