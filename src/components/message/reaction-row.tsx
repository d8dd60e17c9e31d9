import { StyleSheet, View } from 'react-native';
import type { ChatMessage } from '@/services/chat/chat-records';
import { aggregateReactions } from '@/services/chat/reactions';
import { REACT_COL_GAP, REACT_MAX_H, REACT_ROW_GAP } from '@/theme/bubble-metrics';
import { ReactionPill } from './reaction-pill';

interface Props {
  reactions: ChatMessage['reactions'];
  selfDid?: string;
  /** Removes the user's own reaction. Without this function the reactions can't be pressed. */
  onRemove?: (emoji: string) => void;
  maxWidth: number;
}

export function ReactionRow({ reactions, selfDid, onRemove, maxWidth }: Props) {
  const summaries = aggregateReactions(reactions);
  if (summaries.length === 0) return null;
  return (
    <View style={[styles.row, { maxWidth }]}>
      {summaries.map((summary) => (
        <ReactionPill
          key={summary.emoji}
          {...summary}
          selfDid={selfDid}
          onPress={onRemove && (() => onRemove(summary.emoji))}
        />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    alignSelf: 'flex-start',
    columnGap: REACT_COL_GAP,
    flexDirection: 'row',
    flexWrap: 'wrap',
    marginTop: 4,
    maxHeight: REACT_MAX_H,
    overflow: 'hidden',
    rowGap: REACT_ROW_GAP,
  },
});
