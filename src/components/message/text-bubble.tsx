import type { ReactNode } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { hasLink } from '@/lib/linkify';
import type { MentionSpan } from '@/services/chat/codecs/mentions';
import type { ReplyQuote } from '@/services/chat/codecs/reply';
import { isToNobody } from '@/services/chat/outbox-policy';
import {
  BODY_COMP,
  BODY_LH_FIT,
  BODY_SIZE,
  BUBBLE_BG_MINE,
  BUBBLE_BG_THEIRS,
  BUBBLE_PAD_H,
  BUBBLE_PAD_V,
  BUBBLE_R,
  BUBBLE_R_TAIL,
  BUBBLE_SHADOW_THEIRS,
  META_GAP,
  META_LH,
  META_MINE,
  META_SIZE,
  META_THEIRS,
} from '@/theme/bubble-metrics';
import { C } from '@/theme/tokens';
import { FAIL_DISC_SIZE, FailDisc } from './fail-disc';
import { FoldableMessageBody } from './foldable-message-body';
import { MessageLongPress } from './long-press';
import type { MessageBubbleProps } from './message-bubble';
import { receiptWidth } from './message-receipt';
import { metaTailGhost } from './meta-tail';
import { QuoteBlock } from './quote-block';
import { TranslatedBody } from './translated-body';

interface Props extends MessageBubbleProps {
  /** What the author typed, without the quoted message. */
  body: string;
  quote?: ReplyQuote;
  mentions?: readonly MentionSpan[];
  failed: boolean;
  time: string;
  /** The ticks that show whether the user's own message was sent, delivered and read. */
  receipt: ReactNode;
}

export function TextBubble({ body, quote, mentions, failed, time, receipt, ...props }: Props) {
  const { message, translation, onQuotePress } = props;
  const t = useT();
  const mine = message.fromMe;
  const isUnsent = message.status === 'failed' || message.status === 'translateFailed';
  const failedLabel = t(isToNobody(message.error ?? '') ? '该账号已注销' : '发送失败');
  const metaText = message.editedAt ? `${t('已编辑')} ${time}` : time;
  const hasControls = quote || mentions?.length || translation?.packLink || hasLink(body);
  const ghost = failed
    ? metaTailGhost(failedLabel, FAIL_DISC_SIZE + META_GAP)
    : metaTailGhost(metaText, mine ? receiptWidth(message.status) : 0);

  return (
    <Pressable
      // As a single element, the bubble would hide its links and buttons from an iPhone's screen
      // reader.
      accessible={!hasControls}
      delayLongPress={280}
      onLongPress={props.onLongPress}
      onPress={isUnsent ? props.onResend : undefined}
      style={({ pressed }) => [
        styles.bubble,
        mine ? styles.mine : styles.theirs,
        failed && styles.failed,
        pressed && styles.pressed,
      ]}
    >
      <MessageLongPress value={props.onLongPress}>
        {quote && (
          <QuoteBlock
            quote={quote}
            mine={mine}
            quoted={props.quotedMessage}
            senderLabel={props.quoteSenderLabel}
            onPress={onQuotePress && (() => onQuotePress(quote.id))}
          />
        )}
        {translation ? (
          <TranslatedBody
            view={translation}
            mine={mine}
            time={metaText}
            receipt={failed ? <FailedMeta label={failedLabel} /> : receipt}
            onPackLink={props.onPackLink}
            expanded={props.expanded}
            onExpandedChange={props.onExpandedChange}
            onFoldedActionLayout={props.onFoldedActionLayout}
          />
        ) : (
          <FoldableMessageBody
            body={body}
            mentions={mentions}
            onMentionPress={props.onMentionPress}
            textStyle={failed ? [styles.body, styles.failedBody] : styles.body}
            longTextStyle={styles.longBody}
            ghost={ghost}
            meta={
              failed ? (
                <FailedMeta label={failedLabel} />
              ) : (
                <>
                  <AppText raw style={[styles.meta, mine && styles.metaMine]}>
                    {metaText}
                  </AppText>
                  {receipt}
                </>
              )
            }
            expanded={props.expanded}
            onExpandedChange={props.onExpandedChange}
            onFoldedActionLayout={props.onFoldedActionLayout}
          />
        )}
      </MessageLongPress>
    </Pressable>
  );
}

const FailedMeta = ({ label }: { label: string }) => (
  <>
    <FailDisc />
    <AppText raw style={styles.failedLabel}>
      {label}
    </AppText>
  </>
);

const styles = StyleSheet.create({
  bubble: {
    borderRadius: BUBBLE_R,
    cursor: 'auto',
    maxWidth: '100%',
    // Cuts off combining marks: a letter can carry any number of them, which would cover other
    // messages.
    overflow: 'hidden',
    paddingHorizontal: BUBBLE_PAD_H,
    paddingVertical: BUBBLE_PAD_V,
  },
  mine: { backgroundColor: BUBBLE_BG_MINE, borderBottomRightRadius: BUBBLE_R_TAIL },
  theirs: {
    backgroundColor: BUBBLE_BG_THEIRS,
    borderBottomLeftRadius: BUBBLE_R_TAIL,
    boxShadow: BUBBLE_SHADOW_THEIRS,
  },
  failed: { backgroundColor: C.desktopFailedBackground, cursor: 'pointer' },
  pressed: { opacity: 0.85 },
  body: {
    color: C.ink,
    fontSize: BODY_SIZE,
    includeFontPadding: false,
    lineHeight: BODY_LH_FIT,
    marginVertical: -BODY_COMP,
  },
  failedBody: { color: '#B91C1C' },
  longBody: { fontSize: 15, lineHeight: 23, marginVertical: 0 },
  meta: { color: META_THEIRS, fontSize: META_SIZE, lineHeight: META_LH },
  metaMine: { color: META_MINE },
  failedLabel: { color: C.danger, fontSize: 11, lineHeight: 13 },
});
