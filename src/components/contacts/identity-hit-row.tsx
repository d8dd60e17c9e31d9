import { StyleSheet, View } from 'react-native';
import { HighlightedText } from '@/components/search/highlighted-text';
import { type Did, didHex } from '@/lib/did';
import { C, FontFamily, S, T } from '@/theme/tokens';
import { PersonRow } from './person-row';

interface Props {
  did: Did;
  username?: string;
  avatarRef?: string;
  /** The text that was searched for, which the row highlights. */
  query: string;
  /** Whether this is the last row, which has no line below it. */
  isLast: boolean;
  onPress: () => void;
}

/**
 * A person found by a search. The row shows the whole DID, so that the user can make sure who it
 * is.
 */
export function IdentityHitRow({ did, username, avatarRef, query, isLast, onPress }: Props) {
  const body = didHex(did);
  return (
    <PersonRow avatar={{ did, avatarRef }} divider={!isLast} onPress={onPress}>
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
    </PersonRow>
  );
}

const styles = StyleSheet.create({
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  title: { ...T.itemTitle, color: C.ink },
  /** Smaller than a name, so that a whole DID fits on most phones. */
  longTitle: { ...T.hintMedium, color: C.ink },
  did: { ...T.tinyMono, color: C.textSecondary, fontFamily: FontFamily.monoRegular },
});
