import { StyleSheet, useWindowDimensions, View } from 'react-native';
import {
  CHAT_KEYBOARD_PROTECTED,
  useChatKeyboardInputId,
} from '@/components/chat/chat-keyboard-ids';
import { IconGlobe20 } from '@/components/icons';
import { AppText, AppTextInput } from '@/components/ui/app-text';
import { withFont } from '@/components/ui/app-text-base';
import { ExclaimBadge } from '@/components/ui/exclaim-badge';
import { GrowingField } from '@/platform/input/growing-field';
import { C, S } from '@/theme/tokens';
import type { SendTranslationState } from './use-send-translation';

const LINE = 23;
const MAX_LINES = 5;
const TEXT_PAD_V = 9;

interface Props {
  state: SendTranslationState;
  onChangeText: (text: string) => void;
}

/** The translation of a draft, shown below it. The user can edit it before sending. */
export const SendTranslateBlock = ({ state, onChangeText }: Props) => (
  <View collapsable={false} id={`${CHAT_KEYBOARD_PROTECTED}-translation`}>
    <View style={styles.divider} />
    {state.kind === 'translating' && (
      <View role="status" style={styles.status}>
        <IconGlobe20 size={13} color={C.textTertiary} />
        <AppText style={styles.statusText}>翻译中…</AppText>
      </View>
    )}
    {state.kind === 'failed' && (
      <View style={styles.status}>
        <ExclaimBadge />
        <AppText role="status" style={[styles.statusText, styles.failed]}>
          翻译失败
        </AppText>
      </View>
    )}
    {state.kind === 'ready' && <TranslationField text={state.text} onChangeText={onChangeText} />}
  </View>
);

function TranslationField({ text, onChangeText }: { text: string } & Pick<Props, 'onChangeText'>) {
  const { fontScale } = useWindowDimensions();
  const inputId = useChatKeyboardInputId();
  const height = { maxHeight: 2 * TEXT_PAD_V + MAX_LINES * LINE * fontScale };
  return (
    <GrowingField style={height} text={text} textStyle={withFont(styles.text, text, 'input')}>
      <AppTextInput
        aria-label="译文"
        id={inputId && `${inputId}-translation`}
        multiline
        onChangeText={onChangeText}
        scrollEnabled
        style={[styles.text, styles.input, height]}
        value={text}
      />
    </GrowingField>
  );
}

const styles = StyleSheet.create({
  divider: { backgroundColor: C.divider, height: 1 },
  status: { alignItems: 'center', flexDirection: 'row', gap: S.xs, paddingVertical: TEXT_PAD_V },
  statusText: { color: C.textTertiary, fontSize: 13, lineHeight: 18 },
  failed: { color: C.danger },
  text: { fontSize: 15, lineHeight: LINE, paddingVertical: TEXT_PAD_V },
  input: { color: C.ink, paddingHorizontal: 0, textAlignVertical: 'top' },
});
