import { StyleSheet, Text } from 'react-native';
import { mentionSegments } from '@/components/message/linked-body';
import type { MentionSpan } from '@/services/chat/codecs/mentions';
import { FontFamily } from '@/theme/tokens';

interface Props {
  text: string;
  mentions: readonly MentionSpan[];
}

/** The content of the text field, with its mentions highlighted. */
export const DraftText = ({ text, mentions }: Props) =>
  mentionSegments(text, mentions).map((segment, index) => (
    <Text key={`${index}`} style={segment.did !== undefined && styles.mention}>
      {segment.text}
    </Text>
  ));

const styles = StyleSheet.create({
  mention: { color: '#483F61', fontFamily: FontFamily.medium },
});
