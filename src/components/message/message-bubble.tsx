import { memo, type ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { MediaAlbum } from '@/components/media/media-album';
import { AppText } from '@/components/ui/app-text';
import type { Did } from '@/lib/did';
import { formatBubbleTime } from '@/lib/time-format';
import type { ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import type { TranslationView } from '@/services/translation/translation-view';
import {
  BUBBLE_BG_MINE,
  BUBBLE_BG_THEIRS,
  BUBBLE_MAX_W,
  BUBBLE_PAD_H,
  BUBBLE_PAD_V,
  BUBBLE_R,
  BUBBLE_SHADOW_THEIRS,
  GROUP_AVATAR_GAP,
  GROUP_BUBBLE_MAX_W,
  STREAM_PAD_H,
} from '@/theme/bubble-metrics';
import { C } from '@/theme/tokens';
import { bubbleKind } from './bubble-kind';
import { BubbleStack } from './bubble-stack';
import { ContactCard } from './contact-card';
import { FileMessageBubble } from './file-message-bubble';
import { GroupInviteCard } from './group-invite-card';
import { MediaVoice } from './media-voice';
import { MessageReceipt } from './message-receipt';
import { ReactionRow } from './reaction-row';
import { SingleMediaBubble } from './single-media-bubble';
import { TextBubble } from './text-bubble';
import { UndrawnMessage } from './undrawn-message';
import { useReceiptDiagnostics } from './use-receipt-diagnostics';

export interface MessageBubbleProps {
  message: ChatMessage;
  /** Opens the message's menu. */
  onLongPress: () => void;
  onResend: () => void;
  /** Tries again to decrypt the message. */
  onRetry: () => void;
  /** Scrolls to the message that this one replies to. */
  onQuotePress?: (quotedId: MessageRowId | undefined) => void;
  /** The message that this one replies to, if it is loaded. */
  quotedMessage?: ChatMessage;
  quoteSenderLabel?: string;
  onRemoveReaction?: (emoji: string) => void;
  /**
   * Opens the profile of a mentioned person. Missing in private groups, whose members are
   * anonymous.
   */
  onMentionPress?: (did: string) => void;
  peerDid?: Did;
  /** The user's DID or, in a private group, their signing key. */
  selfDid?: string;
  /** The author's picture and name. Only given in groups, where bubbles are also wider. */
  author?: MessageAuthor;
  /** What to show instead of the message's text. It can contain the original, too. */
  translation?: TranslationView;
  /** Opens the list of language packs. */
  onPackLink?: () => void;
  /** Whether a long text is unfolded. */
  expanded?: boolean;
  onExpandedChange?: (expanded: boolean) => void;
  onFoldedActionLayout?: (y: number, height: number) => void;
}

/** The author of a message, shown where several people write. */
interface MessageAuthor {
  /** Drawn beside the bubble. */
  avatar?: ReactNode;
  /** The author's name, drawn above the bubble. */
  name?: ReactNode;
}

/** One message of any kind. */
export const MessageBubble = memo((props: MessageBubbleProps) => {
  const { message, author, onLongPress, onResend } = props;
  useReceiptDiagnostics(message);

  const { fromMe: mine, status } = message;
  const failed = mine && status === 'failed';
  const time = formatBubbleTime(message.ts);
  const receipt = mine && <MessageReceipt status={status} />;
  const progress = status === 'sending' ? message.progress : undefined;

  // The content is read from these three fields and not from `message`, which is a new object after
  // every change of the status: the text would be parsed again each time.
  const { text, undecryptable, mediaUri } = message;
  const content = bubbleKind({ text, undecryptable, mediaUri });
  switch (content.kind) {
    case 'invite':
      return (
        <GroupInviteCard
          payload={content.card}
          mine={mine}
          msgId={message.id}
          peerDid={props.peerDid}
        />
      );
    case 'contact':
      return <ContactCard payload={content.card} mine={mine} />;
    case 'undecryptable':
      return (
        <Row {...props}>
          <UndecryptableBubble onPress={props.onRetry} onLongPress={onLongPress} />
        </Row>
      );
    case 'unreadable':
      return <UndrawnMessage onMenu={onLongPress} />;
    case 'voice':
      return (
        <Row {...props}>
          <View style={[styles.voice, mine && styles.voiceMine]}>
            <MediaVoice
              id={message.id}
              frame={content.frame}
              localUri={message.mediaUri}
              meta={time}
              {...{ mine, receipt, failed, onResend, onLongPress }}
            />
          </View>
        </Row>
      );
    case 'file':
      return (
        <Row {...props} file>
          <FileMessageBubble
            frame={content.frame}
            localUri={message.mediaUri}
            meta={time}
            {...{ progress, mine, receipt, failed, onResend, onLongPress }}
          />
        </Row>
      );
    case 'album':
      return (
        <Row {...props}>
          <MediaAlbum
            frame={content.frame}
            localUris={message.mediaUris ?? (message.mediaUri ? [message.mediaUri] : undefined)}
            status={mine ? status : undefined}
            onRetry={onResend}
            {...{ mine, time, progress, failed, onLongPress }}
          />
        </Row>
      );
    case 'media':
      return (
        <Row {...props}>
          <SingleMediaBubble
            frame={content.frame}
            isInGroup={author !== undefined}
            {...{ message, time, onLongPress, onResend }}
          />
        </Row>
      );
    case 'text':
      return (
        <Row {...props}>
          <TextBubble
            {...props}
            body={content.body}
            quote={content.quote}
            mentions={content.mentions}
            {...{ failed, time, receipt }}
          />
        </Row>
      );
  }
});

type Shared = 'message' | 'author' | 'selfDid' | 'onRemoveReaction' | 'onLongPress';

interface RowProps extends Pick<MessageBubbleProps, Shared> {
  file?: boolean;
  children: ReactNode;
}

function Row({ message, author, file, children, ...props }: RowProps) {
  const { fromMe, undecryptable, status, reactions } = message;
  const mine = fromMe && !undecryptable;
  const maxWidth = author ? GROUP_BUBBLE_MAX_W : BUBBLE_MAX_W;
  return (
    <View style={[styles.row, mine && styles.rowMine]}>
      {author?.avatar}
      <BubbleStack
        {...{ mine, maxWidth, file }}
        onMenu={props.onLongPress}
        isPressable={status === 'failed'}
      >
        {author?.name}
        {children}
        {reactions && !undecryptable && (
          <ReactionRow
            {...{ reactions, maxWidth }}
            selfDid={props.selfDid}
            onRemove={props.onRemoveReaction}
          />
        )}
      </BubbleStack>
    </View>
  );
}

interface UndecryptableProps {
  onPress: () => void;
  onLongPress: () => void;
}

const UndecryptableBubble = ({ onPress, onLongPress }: UndecryptableProps) => (
  <Pressable
    delayLongPress={280}
    onLongPress={onLongPress}
    onPress={onPress}
    role="button"
    style={({ pressed }) => [styles.undecryptable, pressed && styles.pressed]}
  >
    <AppText style={styles.undecryptableText}>🔒 无法解密 · 点按重试</AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  row: { flexDirection: 'row', gap: GROUP_AVATAR_GAP, paddingHorizontal: STREAM_PAD_H },
  rowMine: { flexDirection: 'row-reverse' },
  voice: {
    backgroundColor: BUBBLE_BG_THEIRS,
    borderRadius: BUBBLE_R,
    boxShadow: BUBBLE_SHADOW_THEIRS,
    maxWidth: '100%',
    overflow: 'hidden',
  },
  voiceMine: { backgroundColor: BUBBLE_BG_MINE, boxShadow: 'none' },
  undecryptable: {
    backgroundColor: C.divider,
    borderColor: C.divider,
    borderRadius: BUBBLE_R,
    borderStyle: 'dashed',
    borderWidth: 1,
    maxWidth: '100%',
    paddingHorizontal: BUBBLE_PAD_H,
    paddingVertical: BUBBLE_PAD_V,
  },
  pressed: { opacity: 0.85 },
  undecryptableText: {
    color: C.textSecondary,
    fontSize: 15,
    fontStyle: 'italic',
    lineHeight: 20,
  },
});
