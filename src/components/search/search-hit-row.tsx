import { Pressable, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import { C, S, T } from '@/theme/tokens';
import { HighlightedText } from './highlighted-text';

interface Props {
  /** The author's DID, or another name of theirs that selects a built-in avatar. */
  did: string;
  name: string;
  avatarRef?: string;
  text: string;
  keyword: string;
  /** Whether the text is the name of a file. */
  isFile: boolean;
  time: string;
  onPress: () => void;
}

/** A group message that was found, with its author. */
export function SearchHitRow({
  did,
  name,
  avatarRef,
  text,
  keyword,
  isFile,
  time,
  onPress,
}: Props) {
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <Avatar did={did} avatarRef={avatarRef} size={40} />
      <View style={styles.texts}>
        <View style={styles.top}>
          <AppText raw numberOfLines={1} style={styles.name}>
            {name}
          </AppText>
          <AppText raw numberOfLines={1} style={styles.time}>
            {time}
          </AppText>
        </View>
        <HighlightedText text={text} keyword={keyword} isFile={isFile} style={styles.text} />
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    backgroundColor: C.white,
    flexDirection: 'row',
    gap: S.md,
    height: 64,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  top: { alignItems: 'center', flexDirection: 'row', gap: S.sm },
  name: { ...T.bodyMedium, color: C.ink, flex: 1, minWidth: 0 },
  time: { ...T.tiny, color: C.textTertiary },
  text: { ...T.caption, color: C.textSecondary },
});
