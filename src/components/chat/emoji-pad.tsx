import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { usePageWidth } from '@/hooks/use-page-width';
import { bottomGap } from '@/theme/layout';
import { EMOJI_PAD_H } from './composer-layout';
import { EmojiGrid } from './emoji-grid';

export { FLUENT_EMOJIS as EMOJI_COMMON } from '@/components/message/fluent-emojis';

const PAD_H = 10;

interface Props {
  visible: boolean;
  onPick: (emoji: string) => void;
}

/** Shown in place of the keyboard. */
export const EmojiPad = ({ visible, onPick }: Props) => (visible ? <Pad onPick={onPick} /> : null);

function Pad({ onPick }: Pick<Props, 'onPick'>) {
  const { bottom } = useSafeAreaInsets();
  const width = Math.min(340, usePageWidth() - 2 * PAD_H);
  return (
    <View
      style={[styles.pad, { height: EMOJI_PAD_H + bottom, paddingBottom: bottomGap(12, bottom) }]}
    >
      <View style={[styles.grid, { width }]}>
        <EmojiGrid cellHeight={40} pictureSize={Math.min(30, width / 8 - 6)} onPick={onPick} />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  pad: {
    alignItems: 'center',
    backgroundColor: '#F1F3F8',
    borderTopLeftRadius: 27,
    borderTopRightRadius: 27,
    boxShadow: 'inset 0px 1px 2px rgba(15, 23, 42, 0.06)',
    paddingHorizontal: PAD_H,
    paddingTop: 12,
  },
  grid: { flex: 1 },
});
