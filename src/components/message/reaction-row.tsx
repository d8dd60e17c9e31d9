import { StyleSheet, View } from 'react-native';
import type { ChatMessage } from '@/services/chat/chat-records';
import { aggregateReactions } from '@/services/chat/reactions';
import { REACT_COL_GAP, REACT_MAX_H, REACT_ROW_GAP } from '@/theme/bubble-metrics';
import { ReactionPill } from './reaction-pill';

/**
 * A press slightly beside a reaction counts too. The row cuts off what lies outside it, so this
 * margin leaves room for such presses.
 */
const MARGIN = REACT_ROW_GAP;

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
    <View style={[styles.row, { maxWidth: maxWidth + 2 * MARGIN }]}>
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
    margin: -MARGIN,
    marginTop: 4 - MARGIN,
    maxHeight: REACT_MAX_H + 2 * MARGIN,
    overflow: 'hidden',
    padding: MARGIN,
    rowGap: REACT_ROW_GAP,
  },
});
