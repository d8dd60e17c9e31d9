import { type ReactNode, type RefObject, useState } from 'react';
import {
  StyleSheet,
  type TextInput,
  type TextInputProps,
  useWindowDimensions,
  View,
} from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import {
  IconAttach24,
  IconCallMicOn30,
  IconEmoji24,
  IconKeyboard24,
  IconSend24,
} from '@/components/icons';
import { AppTextInput } from '@/components/ui/app-text';
import { withFont } from '@/components/ui/app-text-base';
import { GlassSurface } from '@/components/ui/glass-surface';
import { usePageWidth } from '@/hooks/use-page-width';
import { useT } from '@/i18n/i18n';
import {
  FIELDS_TAKE_TEXTS,
  fieldHeights,
  fieldScrollY,
  GrowingField,
} from '@/platform/input/growing-field';
import { keyboard } from '@/platform/input/keyboard';
import { Pressable } from '@/platform/views/pressable';
import { BUBBLE_SHADOW_THEIRS } from '@/theme/bubble-metrics';
import { bottomGap } from '@/theme/layout';
import { C, Glass, S } from '@/theme/tokens';
import { CHAT_KEYBOARD_PROTECTED, useChatKeyboardInputId } from './chat-keyboard-ids';
import { ComposerAction, ComposerToggle, RECORD_GRADIENT, SEND_GRADIENT } from './composer-button';
import { InputScrollTrack, type ScrolledText } from './input-scroll-track';

const LINE = 23;
const MAX_LINES = 5;
const TEXT_PAD_V = 11.5;
/**
 * In a narrower window, the text lies above the buttons instead of between them, or nobody could
 * read what they write. Browsers make a phone's window so narrow when they enlarge the page.
 */
const NARROW_W = 260;
/** The height reserved above the bar for the button in `floating`. */
const FLOATING_H = 42;

interface Props {
  value: string;
  onChangeText: (text: string) => void;
  inputRef: RefObject<TextInput | null>;
  /** `value` as text components with colours. On phones the field shows these instead. */
  rich?: ReactNode;
  selection?: TextInputProps['selection'];
  /**
   * Called before the field handles the key. To keep the field from handling it, prevent the
   * event's default.
   */
  onKeyPress?: TextInputProps['onKeyPress'];
  /** `caret` is the start of the selection. */
  onSelectionChange?: (caret: number) => void;
  placeholder?: string;
  /** The message that is answered or edited, shown above the text. */
  preview?: ReactNode;
  /** The translation of the text, shown below it. */
  translateBlock?: ReactNode;
  /** A button that floats above the right end of the bar. */
  floating?: ReactNode;
  /** Blocks sending. Typing and recording still work. */
  sendLocked?: boolean;
  disabled?: boolean;
  /** Hides the bar, but keeps its text field mounted. */
  hidden?: boolean;
  group?: boolean;
  attachOpen: boolean;
  emojiOpen: boolean;
  onAttachOpenChange: (open: boolean) => void;
  onEmojiOpenChange: (open: boolean) => void;
  onSend: () => void;
  onStartRecord: () => void;
}

/** The text field and buttons for writing a message. The caller holds their state. */
export function ChatInputBar(props: Props) {
  const { attachOpen, emojiOpen, onAttachOpenChange, onEmojiOpenChange, disabled } = props;
  const t = useT();
  const { bottom } = useSafeAreaInsets();
  const isNarrow = usePageWidth() < NARROW_W;
  const bottomSpace = emojiOpen ? 16 : bottomGap(16, bottom);
  const glass = props.group ? Glass.chatInputBarGroup : Glass.chatInputBar;

  const toggleAttach = () => {
    if (attachOpen) {
      onAttachOpenChange(false);
      props.inputRef.current?.focus();
      return;
    }
    keyboard.dismiss();
    onEmojiOpenChange(false);
    onAttachOpenChange(true);
  };

  return (
    <View
      collapsable={false}
      id="chat-keyboard-composer"
      style={[styles.composer, props.hidden && styles.hidden]}
    >
      {props.floating && (
        <View id={`${CHAT_KEYBOARD_PROTECTED}-floating`} style={styles.floating}>
          {props.floating}
        </View>
      )}
      <GlassSurface
        {...glass}
        style={[styles.bar, { minHeight: 72 + bottomSpace, paddingBottom: bottomSpace }]}
      >
        <View style={styles.row}>
          <ComposerToggle
            id="attach"
            label={t(attachOpen ? '键盘' : '附件')}
            disabled={disabled}
            onPress={toggleAttach}
          >
            {attachOpen ? (
              <IconKeyboard24 color={C.textSlate} />
            ) : (
              <IconAttach24 color={C.textSlate} />
            )}
          </ComposerToggle>
          <View style={[styles.pill, isNarrow && styles.above]}>
            {props.preview && (
              <View id={`${CHAT_KEYBOARD_PROTECTED}-preview`}>{props.preview}</View>
            )}
            <View style={styles.inputRow}>
              <MessageField {...props} />
              <EmojiToggle {...props} />
            </View>
            {props.translateBlock}
          </View>
          <SendOrRecord {...props} />
        </View>
      </GlassSurface>
    </View>
  );
}

function EmojiToggle({
  inputRef,
  disabled,
  emojiOpen,
  onAttachOpenChange,
  onEmojiOpenChange,
}: Props) {
  const t = useT();
  const toggle = () => {
    if (emojiOpen) {
      onEmojiOpenChange(false);
      inputRef.current?.focus();
      return;
    }
    keyboard.dismiss();
    onAttachOpenChange(false);
    onEmojiOpenChange(true);
  };
  return (
    <Pressable
      aria-label={t(emojiOpen ? '键盘' : '表情')}
      disabled={disabled}
      hitSlop={{ bottom: 6, left: 12, right: 8, top: 6 }}
      id={`${CHAT_KEYBOARD_PROTECTED}-emoji`}
      onPress={toggle}
      role="button"
      style={styles.emoji}
    >
      {emojiOpen ? <IconKeyboard24 color={C.textSlate} /> : <IconEmoji24 color={C.textSlate} />}
    </Pressable>
  );
}

function SendOrRecord({ value, disabled, sendLocked, onSend, onStartRecord }: Props) {
  const t = useT();
  if (value.trim()) {
    return (
      <ComposerAction
        glows
        id="send"
        label={t('发送')}
        disabled={disabled || sendLocked}
        gradient={SEND_GRADIENT}
        onPress={onSend}
        testID="chat-input-send"
      >
        <IconSend24 size={22} color={C.white} />
      </ComposerAction>
    );
  }
  return (
    <ComposerAction
      id="record"
      label={t('语音')}
      disabled={disabled}
      gradient={RECORD_GRADIENT}
      onPress={onStartRecord}
    >
      <IconCallMicOn30 size={22} />
    </ComposerAction>
  );
}

function MessageField({
  value,
  onChangeText,
  inputRef,
  rich,
  selection,
  onSelectionChange,
  onKeyPress,
  placeholder = '输入消息',
  disabled,
  ...props
}: Props) {
  const { fontScale } = useWindowDimensions();
  const isEmpty = value === '';
  const { text, measure } = useScrolledText(isEmpty);

  const padding = 2 * TEXT_PAD_V;
  const maxHeight = padding + MAX_LINES * LINE * fontScale;
  const height = isEmpty ? { height: padding + LINE * fontScale } : { maxHeight };
  const shows = rich && FIELDS_TAKE_TEXTS ? { children: rich } : { value };
  return (
    <>
      <GrowingField
        style={[styles.field, height]}
        text={value}
        textStyle={withFont(styles.text, value, 'input')}
      >
        <AppTextInput
          ref={inputRef}
          {...shows}
          aria-label={placeholder}
          id={useChatKeyboardInputId()}
          multiline
          onChangeText={onChangeText}
          onContentSizeChange={(event) =>
            measure({ contentHeight: event.nativeEvent.contentSize.height })
          }
          onFocus={() => {
            if (props.attachOpen) return;
            props.onAttachOpenChange(false);
            props.onEmojiOpenChange(false);
          }}
          onKeyPress={onKeyPress}
          onLayout={(event) => measure(fieldHeights(event))}
          onScroll={(event) => measure({ scrollY: fieldScrollY(event) })}
          onSelectionChange={(event) => onSelectionChange?.(event.nativeEvent.selection.start)}
          placeholder={placeholder}
          readOnly={disabled}
          scrollEnabled={!isEmpty}
          selection={selection}
          style={[styles.text, styles.input, height]}
          submitBehavior="newline"
          testID="chat-message-input"
        />
      </GrowingField>
      {!isEmpty && <InputScrollTrack {...text} maxFieldHeight={maxHeight} />}
    </>
  );
}

const UNMEASURED: ScrolledText = { contentHeight: 0, viewportHeight: 0, scrollY: 0 };

/**
 * The measured size of the text. When the field is emptied or the user begins to type, it is reset,
 * and measurements that are still under way for the old text are ignored.
 */
function useScrolledText(isEmpty: boolean) {
  const [record, setRecord] = useState({ isEmpty, revision: 0, text: UNMEASURED });
  if (record.isEmpty !== isEmpty) {
    setRecord({ isEmpty, revision: record.revision + 1, text: UNMEASURED });
  }

  const { revision } = record;
  const measure = (change: Partial<ScrolledText>) => {
    if (isEmpty) return;
    setRecord((current) => {
      const text = { ...current.text, ...change };
      const isNews = Object.entries(change).some(
        ([field, value]) => current.text[field as keyof ScrolledText] !== value,
      );
      return current.revision === revision && isNews ? { ...current, text } : current;
    });
  };
  return { text: record.text, measure };
}

const styles = StyleSheet.create({
  composer: { marginTop: -FLOATING_H, paddingTop: FLOATING_H, pointerEvents: 'box-none' },
  hidden: { display: 'none' },
  floating: { bottom: '100%', marginBottom: -FLOATING_H, position: 'absolute', right: 16 },
  bar: { justifyContent: 'center', paddingHorizontal: S.md, paddingTop: S.md },
  row: { alignItems: 'flex-end', flexDirection: 'row', gap: S.sm },
  pill: {
    backgroundColor: C.white,
    borderRadius: 23,
    boxShadow: BUBBLE_SHADOW_THEIRS,
    flex: 1,
    // Centres the field beside the buttons, which are 2 pixels taller.
    marginVertical: 1,
    minHeight: 46,
    minWidth: 0,
    paddingHorizontal: S.md,
  },
  /** Reaches over the buttons at both sides, by their width and the gap. */
  above: { marginBottom: 56, marginHorizontal: -56 },
  inputRow: { alignItems: 'flex-end', flexDirection: 'row', gap: S.sm },
  field: { flex: 1, minWidth: 0 },
  text: { fontSize: 15, lineHeight: 18, paddingVertical: TEXT_PAD_V },
  input: {
    color: C.ink,
    flexGrow: 1,
    flexShrink: 1,
    minHeight: 0,
    paddingHorizontal: 0,
    textAlignVertical: 'top',
    ...({ scrollbarWidth: 'none' } as object),
  },
  emoji: { alignItems: 'center', height: 46, justifyContent: 'center', width: 24 },
});
