import { FlatList, Pressable, StyleSheet } from 'react-native';
import { FluentEmoji } from '@/components/message/fluent-emoji';
import { FLUENT_EMOJIS } from '@/components/message/fluent-emojis';

const COLUMNS = 8;
const FIRST_ROWS = 4;

interface Props {
  cellHeight: number;
  pictureSize: number;
  onPick: (emoji: string) => void;
}

/** All emoji for which the app has pictures. The grid is as wide as its parent. */
export const EmojiGrid = ({ cellHeight, pictureSize, onPick }: Props) => (
  <FlatList
    data={FLUENT_EMOJIS}
    getItemLayout={(_data, index) => ({ index, length: cellHeight, offset: cellHeight * index })}
    initialNumToRender={FIRST_ROWS}
    keyboardShouldPersistTaps="always"
    keyExtractor={(emoji) => emoji}
    numColumns={COLUMNS}
    renderItem={({ item: emoji }) => (
      <Pressable
        aria-label={emoji}
        onPress={() => onPick(emoji)}
        role="button"
        style={({ pressed }) => [styles.cell, { height: cellHeight }, pressed && styles.pressed]}
      >
        <FluentEmoji glyph={emoji} size={pictureSize} />
      </Pressable>
    )}
  />
);

const styles = StyleSheet.create({
  cell: {
    alignItems: 'center',
    borderRadius: 10,
    justifyContent: 'center',
    width: `${100 / COLUMNS}%`,
  },
  pressed: { backgroundColor: 'rgba(99,102,241,0.10)' },
});
