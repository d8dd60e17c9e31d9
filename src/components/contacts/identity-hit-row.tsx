import { Pressable, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { HighlightedText } from '@/components/search/highlighted-text';
import { type Did, didHex } from '@/lib/did';
import { C, FontFamily, S, T } from '@/theme/tokens';

interface Props {
  did: Did;
  username?: string;
  avatarRef?: string;
  /** What was searched for. */
  query: string;
  /** No divider follows. */
  isLast: boolean;
  onPress: () => void;
}

/** Somebody who may be added, with all that proves who it is. */
export function IdentityHitRow({ did, username, avatarRef, query, isLast, onPress }: Props) {
  const body = didHex(did);
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <Avatar did={did} avatarRef={avatarRef} size={44} />
      <View style={styles.texts}>
        <HighlightedText
          text={username ? `@${username}` : body}
          keyword={username && query}
          style={username ? styles.title : styles.longTitle}
        />
        <HighlightedText
          text={body}
          keyword={query}
          style={styles.did}
          strongFont={FontFamily.monoMedium}
        />
      </View>
      {!isLast && <View style={styles.rule} />}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 68,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  title: { ...T.itemTitle, color: C.ink },
  /** A whole DID fits into the narrowest phone. */
  longTitle: { ...T.hintMedium, color: C.ink },
  did: { ...T.tinyMono, color: C.textSecondary, fontFamily: FontFamily.monoRegular },
  rule: {
    backgroundColor: C.divider,
    bottom: 0,
    height: 1,
    left: 72,
    position: 'absolute',
    right: 0,
  },
});
