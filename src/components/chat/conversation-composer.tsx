import { type ComponentProps, type ReactNode, useEffect, useEffectEvent } from 'react';
import { StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { useConversationComposer } from '@/components/chat/hooks/use-conversation-composer';
import { SendTranslateBlock } from '@/components/translation/send-translate-block';
import { TranslateButton } from '@/components/translation/translate-button';
import { KeyboardStickyView } from '@/platform/input/keyboard-area';
import { useVoiceMessageBlocked } from '@/services/call/voice-message-block';
import type { ChatMessage } from '@/services/chat/chat-records';
import { messagePreviewIcon, messagePreviewText } from '@/state/chats';
import { ChatInputBar } from './chat-input-bar';
import { EmojiPad } from './emoji-pad';
import { MeasuredView } from './measured-view';
import { ReplyPreviewBar } from './reply-preview-bar';
import { VoiceRecorder } from './voice-recorder';

interface Props {
  composer: ReturnType<typeof useConversationComposer>;
  authorOf: (message: ChatMessage) => string;
  /** Additional properties of the text field, which groups use, for example for mentions. */
  field?: Partial<ComponentProps<typeof ChatInputBar>>;
  /** Shown directly above the text field. */
  notice?: ReactNode;
  /** A list that lies on top of the messages, such as the people who can be mentioned. */
  picker?: ReactNode;
  /** Reports the composer's height, without the emoji pad. */
  onHeight: (height: number) => void;
}

/** Everything below the messages of a conversation. It moves up and down with the keyboard. */
export function ConversationComposer({ composer, authorOf, ...props }: Props) {
  const { bottom } = useSafeAreaInsets();
  const { text, draft, panel } = composer;
  const { isRecording, setRecording } = composer.media;

  // Replacing the composer ends a recording. When the composer comes back, the recording must not
  // start again by itself.
  useEffect(() => () => setRecording(false), [setRecording]);

  const isBlocked = useVoiceMessageBlocked();
  const goOnTyping = useEffectEvent(() => {
    // On a computer the user can go on typing after a recording, unless a call has begun meanwhile.
    if (!isBlocked) composer.awaitTyping();
  });
  useEffect(() => {
    if (isRecording) return () => goOnTyping();
  }, [isRecording]);

  return (
    <KeyboardStickyView offset={{ closed: 0, opened: bottom }} style={styles.composer}>
      {props.picker}
      <MeasuredView onHeight={props.onHeight}>
        {props.notice}
        <VoiceRecorder blocked={isBlocked} {...composer.media.recorder} />
        <ChatInputBar
          {...props.field}
          inputRef={composer.inputRef}
          value={text}
          onChangeText={composer.changeText}
          preview={previewOf(composer, authorOf)}
          translateBlock={
            draft.state && (
              <SendTranslateBlock state={draft.state} onChangeText={draft.editTranslation} />
            )
          }
          floating={draft.isOffered && <TranslateButton onPress={draft.translate} />}
          sendLocked={draft.sendLocked}
          hidden={isRecording}
          attachOpen={panel === 'attach'}
          emojiOpen={panel === 'emoji'}
          onAttachOpenChange={(open) => composer.showPanel('attach', open)}
          onEmojiOpenChange={(open) => composer.showPanel('emoji', open)}
          onSend={composer.send}
          onStartRecord={composer.record}
        />
      </MeasuredView>
      <EmojiPad visible={panel === 'emoji'} onPick={composer.appendEmoji} />
    </KeyboardStickyView>
  );
}

/** The message that is edited, or otherwise the one that is answered. */
function previewOf(composer: Props['composer'], authorOf: Props['authorOf']) {
  const { editing, replyTo } = composer;
  if (editing) {
    return (
      <ReplyPreviewBar
        title="编辑消息"
        icon="pencil"
        digest={messagePreviewText(editing.text)}
        onClose={composer.stopEditing}
      />
    );
  }
  return (
    replyTo && (
      <ReplyPreviewBar
        title={replyTo.fromMe ? '回复自己的消息' : undefined}
        senderLabel={authorOf(replyTo)}
        digest={messagePreviewText(replyTo.text)}
        isFile={messagePreviewIcon(replyTo) === 'file'}
        onClose={composer.stopReply}
      />
    )
  );
}

const styles = StyleSheet.create({
  composer: { bottom: 0, left: 0, position: 'absolute', right: 0 },
});
