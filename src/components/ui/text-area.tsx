import { StyleSheet, View } from 'react-native';
import { cutText } from '@/lib/cut-text';
import { C, R, S, T } from '@/theme/tokens';
import { AppTextInput } from './app-text';
import { LengthCounter } from './length-counter';

interface Props {
  label: string;
  placeholder: string;
  value: string;
  /** Longest allowed text, in UTF-16 units. */
  max: number;
  height?: number;
  editable?: boolean;
  onChangeText: (text: string) => void;
}

/** A field for a text of several lines, on a page that exists only for it. */
export const TextArea = ({ label, value, max, height = 132, onChangeText, ...input }: Props) => (
  <View style={styles.box}>
    <AppTextInput
      {...input}
      aria-label={label}
      autoFocus
      maxLength={max}
      multiline
      onChangeText={(text) => onChangeText(cutText(text, max))}
      style={[styles.input, { height }]}
      value={value}
    />
    <View style={styles.counter}>
      <LengthCounter text={value} max={max} />
    </View>
  </View>
);

const styles = StyleSheet.create({
  box: { backgroundColor: C.white, borderRadius: R.lg, padding: S.lg },
  input: { ...T.body, color: C.ink, padding: 0, textAlignVertical: 'top' },
  counter: { alignItems: 'flex-end', marginTop: S.sm },
});
