import { memo, type ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { MediaAlbum } from '@/components/media/media-album';
import { AppText } from '@/components/ui/app-text';
import type { Did } from '@/lib/did';
import { formatBubbleTime } from '@/lib/time-format';
import { MenuArea } from '@/platform/views/menu-area';
import type { ChatMessage } from '@/services/chat/chat-records';
import type { TranslationView } from '@/services/translation/translation-view';
import {
  BUBBLE_BG_MINE,
  BUBBLE_BG_THEIRS,
  BUBBLE_MAX_W,
  BUBBLE_PAD_H,
  BUBBLE_PAD_V,
  BUBBLE_R,
  BUBBLE_SHADOW_THEIRS,
  STREAM_PAD_H,
} from '@/theme/bubble-metrics';
import { C } from '@/theme/tokens';
import { BubbleStack } from './bubble-stack';
import { ContactCard } from './contact-card';
import { FileMessageBubble } from './file-message-bubble';
import { GroupInviteCard } from './group-invite-card';
import { MediaVoice } from './media-voice';
import { messageKind } from './message-kind';
import { MessageReceipt } from './message-receipt';
import { ReactionRow } from './reaction-row';
import { SingleMediaBubble } from './single-media-bubble';
import { TextBubble } from './text-bubble';
import { useReceiptDiagnostics } from './use-receipt-diagnostics';

export interface MessageBubbleProps {
  message: ChatMessage;
  /** Opens the message's menu. */
  onLongPress: () => void;
  /** Sends a failed message again. */
  onResend: () => void;
  /** Tries once more to decrypt. */
  onRetry: () => void;
  /** Goes to the message that a reply answers. */
  onQuotePress?: (quotedId: string) => void;
  /** That message, where it is loaded. */
  quotedMessage?: ChatMessage;
  quoteSenderLabel?: string;
  onRemoveReaction?: (emoji: string) => void;
  peerDid?: Did;
  selfDid?: Did;
  /** Shown in place of the text. */
  translation?: TranslationView;
  /** Goes to the language packs. */
  onPackLink?: () => void;
  /** Whether a long text is unfolded. */
  expanded?: boolean;
  onExpandedChange?: (expanded: boolean) => void;
  onFoldedActionLayout?: (y: number, height: number) => void;
}

/** One message of a conversation between two people, whatever it holds. */
export const MessageBubble = memo((props: MessageBubbleProps) => {
  const { message, onLongPress, onResend } = props;
  useReceiptDiagnostics(message);

  const { fromMe: mine, status } = message;
  const failed = mine && status === 'failed';
  const time = formatBubbleTime(message.ts);
  const receipt = mine && <MessageReceipt status={status} />;
  const progress = status === 'sending' ? message.progress : undefined;

  const content = messageKind(message);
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
      return <UndecryptableBubble onPress={props.onRetry} onLongPress={onLongPress} />;
    case 'voice':
      return (
        <Row {...props}>
          <View style={[styles.voice, mine && styles.voiceMine]}>
            <MediaVoice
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
          <SingleMediaBubble frame={content.frame} {...{ message, time, onLongPress, onResend }} />
        </Row>
      );
    case 'text':
      return (
        <Row {...props}>
          <TextBubble
            {...props}
            body={content.body}
            quote={content.quote}
            {...{ failed, time, receipt }}
          />
        </Row>
      );
  }
});

interface RowProps
  extends Pick<MessageBubbleProps, 'message' | 'selfDid' | 'onRemoveReaction' | 'onLongPress'> {
  file?: boolean;
  children: ReactNode;
}

const Row = ({ message, selfDid, onRemoveReaction, onLongPress, file, children }: RowProps) => (
  <View style={[styles.row, message.fromMe && styles.rowMine]}>
    <BubbleStack
      mine={message.fromMe}
      file={file}
      onMenu={onLongPress}
      isPressable={message.status === 'failed'}
    >
      {children}
      {message.reactions && (
        <ReactionRow reactions={message.reactions} selfDid={selfDid} onRemove={onRemoveReaction} />
      )}
    </BubbleStack>
  </View>
);

interface UndecryptableProps {
  onPress: () => void;
  onLongPress: () => void;
}

const UndecryptableBubble = ({ onPress, onLongPress }: UndecryptableProps) => (
  <View style={styles.row}>
    <MenuArea onMenu={onLongPress}>
      <Pressable
        delayLongPress={280}
        onLongPress={onLongPress}
        onPress={onPress}
        role="button"
        style={({ pressed }) => [styles.undecryptable, pressed && styles.pressed]}
      >
        <AppText style={styles.undecryptableText}>🔒 无法解密 · 点按重试</AppText>
      </Pressable>
    </MenuArea>
  </View>
);

const styles = StyleSheet.create({
  row: { flexDirection: 'row', paddingHorizontal: STREAM_PAD_H },
  rowMine: { justifyContent: 'flex-end' },
  voice: {
    backgroundColor: BUBBLE_BG_THEIRS,
    borderRadius: BUBBLE_R,
    boxShadow: BUBBLE_SHADOW_THEIRS,
    maxWidth: BUBBLE_MAX_W,
    overflow: 'hidden',
  },
  voiceMine: { backgroundColor: BUBBLE_BG_MINE, boxShadow: 'none' },
  undecryptable: {
    backgroundColor: C.divider,
    borderColor: C.divider,
    borderRadius: BUBBLE_R,
    borderStyle: 'dashed',
    borderWidth: 1,
    maxWidth: BUBBLE_MAX_W,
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
