import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import { usePersonAvatar } from '@/hooks/use-person';
import { receivedDid } from '@/lib/received-values';
import { Pressable } from '@/platform/views/pressable';
import type { ReactionSummary } from '@/services/chat/reactions';
import { REACT_ROW_H } from '@/theme/bubble-metrics';
import { C, R, S } from '@/theme/tokens';
import { FluentEmoji } from './fluent-emoji';

const MAX_FACES = 3;
const FACE = 16;
const MAX_COUNT = 99;

export const reactionCountLabel = (count: number): string =>
  count > MAX_COUNT ? `${MAX_COUNT}+` : String(count);

interface Props extends ReactionSummary {
  selfDid?: string;
  /** Removes the user's own reaction. */
  onPress?: () => void;
  style?: StyleProp<ViewStyle>;
}

/** One emoji below a message, with the people who reacted with it. */
export function ReactionPill({ emoji, reactors, count, mine, selfDid, onPress, style }: Props) {
  const faces = (mine && selfDid ? [selfDid, ...reactors] : reactors).slice(0, MAX_FACES);
  return (
    <Pressable
      aria-label={`${emoji} ${reactionCountLabel(count)}`}
      disabled={!mine || !onPress}
      hitSlop={6}
      onPress={onPress}
      role="button"
      style={({ pressed }) => [
        styles.pill,
        mine ? styles.mine : styles.theirs,
        pressed && styles.pressed,
        style,
      ]}
    >
      <FluentEmoji glyph={emoji} size={16} />
      {faces.length > 0 && (
        <View style={styles.faces}>
          {faces.map((reactor, index) => (
            <Face key={reactor} reactor={reactor} mine={mine} overlaps={index > 0} />
          ))}
        </View>
      )}
      {count > 1 && (
        <AppText raw style={[styles.count, { color: mine ? C.white : C.textTertiary }]}>
          {reactionCountLabel(count)}
        </AppText>
      )}
    </Pressable>
  );
}

interface FaceProps {
  reactor: string;
  mine: boolean;
  overlaps: boolean;
}

function Face({ reactor, mine, overlaps }: FaceProps) {
  // In a private group, people are known by a signing key. It only selects a built-in avatar: the
  // servers that keep profiles must not learn the key.
  const avatar = usePersonAvatar(receivedDid(reactor));
  return (
    <View
      style={[styles.face, mine ? styles.mine : styles.theirsRing, overlaps && styles.overlaps]}
    >
      <Avatar {...avatar} did={avatar.did || reactor} size={FACE} />
    </View>
  );
}

const styles = StyleSheet.create({
  pill: {
    alignItems: 'center',
    borderRadius: R.pill,
    borderWidth: 1,
    flexDirection: 'row',
    gap: S.xs,
    height: REACT_ROW_H,
    paddingHorizontal: 6,
  },
  mine: { backgroundColor: C.surfaceLilac, borderColor: C.surfaceLilac },
  theirs: { backgroundColor: C.borderStrong, borderColor: C.borderStrong },
  pressed: { opacity: 0.7 },
  faces: { flexDirection: 'row' },
  face: { borderRadius: R.pill, borderWidth: 1 },
  theirsRing: { backgroundColor: C.dividerAlt, borderColor: C.dividerAlt },
  overlaps: { marginLeft: -FACE / 2 },
  count: { fontSize: 12, lineHeight: 14.4 },
});
