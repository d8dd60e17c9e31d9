import { useEffect, useRef } from 'react';
import { FlatList, Pressable, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { CHAT_KEYBOARD_PROTECTED } from '@/components/chat/chat-keyboard-ids';
import { IconGroupGlyph26 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { BoundedCell } from '@/components/ui/boundary';
import { useBackPress } from '@/hooks/use-back-press';
import { MENTION_ALL, type MentionCandidate } from '@/services/chat/codecs/mentions';
import { C, R, S } from '@/theme/tokens';

const MAX_H = 305;
const ROW_H = 50;
/** Height of a row with the divider below it. */
const ROW_PITCH = ROW_H + StyleSheet.hairlineWidth;
const PICTURE = 34;

interface MentionPickerCandidate extends MentionCandidate {
  /** The DID whose avatar is shown. By default, the candidate's own. */
  avatarSeed?: string;
  avatarRef?: string;
}

interface Props {
  candidates: readonly MentionPickerCandidate[];
  /** Index of the candidate that Enter would pick. */
  chosenIndex?: number;
  onPick: (candidate: MentionPickerCandidate) => void;
  onClose: () => void;
}

/** Lists the people who can be mentioned, above the text field. */
export function MentionPicker({ candidates, chosenIndex, onPick, onClose }: Props) {
  useBackPress(candidates.length > 0, onClose);
  const list = useRef<FlatList<MentionPickerCandidate>>(null);
  useEffect(() => {
    if (chosenIndex === undefined) return;
    // The first row isn't centred: before the list has a height, that would cut the row in half.
    list.current?.scrollToIndex({ index: chosenIndex, viewPosition: chosenIndex && 0.5 });
  }, [chosenIndex]);
  if (candidates.length === 0) return null;
  return (
    <View id={`${CHAT_KEYBOARD_PROTECTED}-mentions`} style={styles.panel}>
      <FlatList
        ref={list}
        data={candidates}
        keyExtractor={({ did }) => did}
        windowSize={5}
        CellRendererComponent={BoundedCell}
        renderItem={({ item, index }) => (
          <Row candidate={item} isChosen={index === chosenIndex} onPress={() => onPick(item)} />
        )}
        getItemLayout={(_, index) => ({ length: ROW_H, offset: index * ROW_PITCH, index })}
        ItemSeparatorComponent={Divider}
        keyboardShouldPersistTaps="always"
      />
    </View>
  );
}

const Divider = () => <View style={styles.divider} />;

interface RowProps {
  candidate: MentionPickerCandidate;
  isChosen: boolean;
  onPress: () => void;
}

const Row = ({ candidate: { did, label, avatarSeed, avatarRef }, isChosen, onPress }: RowProps) => (
  <Pressable
    role="button"
    onPress={onPress}
    style={({ pressed }) => [styles.row, (pressed || isChosen) && styles.pressed]}
  >
    {did === MENTION_ALL ? (
      <>
        <View style={styles.badge}>
          <IconGroupGlyph26 size={17} color={C.inkAccent} />
        </View>
        <View style={styles.texts}>
          <AppText numberOfLines={1} style={styles.name}>
            所有人
          </AppText>
          <AppText numberOfLines={1} style={styles.hint}>
            通知全部成员
          </AppText>
        </View>
      </>
    ) : (
      <>
        <Avatar did={avatarSeed ?? did} avatarRef={avatarRef} size={PICTURE} />
        <AppText raw numberOfLines={1} style={[styles.texts, styles.name]}>
          {label}
        </AppText>
      </>
    )}
  </Pressable>
);

const styles = StyleSheet.create({
  panel: {
    backgroundColor: C.white,
    borderRadius: R.lg,
    boxShadow: '0px 4px 16px rgba(15, 22, 34, 0.10)',
    marginBottom: S.sm,
    marginHorizontal: 14,
    maxHeight: MAX_H,
    overflow: 'hidden',
  },
  divider: { backgroundColor: C.divider, height: StyleSheet.hairlineWidth },
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: 10,
    height: ROW_H,
    paddingHorizontal: S.md,
  },
  pressed: { backgroundColor: C.bgPage },
  badge: {
    alignItems: 'center',
    backgroundColor: C.surfaceLilacSoft,
    borderRadius: PICTURE / 2,
    height: PICTURE,
    justifyContent: 'center',
    width: PICTURE,
  },
  texts: { flex: 1, minWidth: 0 },
  name: { color: C.ink, fontSize: 15, lineHeight: 18 },
  hint: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4 },
});
