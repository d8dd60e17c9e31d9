import { Pressable, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { IconPickCheck12 } from '@/components/icons';
import { TwoLines } from '@/components/ui/two-lines';
import { contactLines } from '@/lib/contacts/contact-lines';
import type { Did } from '@/lib/did';
import type { Contact } from '@/services/contacts/contact-types';
import { C, R, S, T } from '@/theme/tokens';

/** The distance from the left edge to the names in compact rows. */
export const TEXT_INSET = 104;

interface Props {
  did: Did;
  name: string;
  /**
   * The line below the name. It isn't translated, so it has to be in the app's language already.
   */
  sub?: string | null;
  subColor?: string;
  avatarRef?: string;
  compact?: boolean;
  selected: boolean;
  /** Has to stay the same function, or each press would draw all rows again. */
  onPress: (did: Did) => void;
}

/** A person in a list, with a checkbox. */
export function PickRow({
  did,
  name,
  sub,
  subColor = C.textSecondary,
  avatarRef,
  compact = false,
  selected,
  onPress,
}: Props) {
  return (
    <Pressable
      role="checkbox"
      aria-checked={selected}
      onPress={() => onPress(did)}
      style={({ pressed }) => [styles.row, compact && styles.compactRow, pressed && styles.pressed]}
    >
      <View style={[styles.tick, selected && styles.ticked]}>
        {selected && <IconPickCheck12 color={C.white} />}
      </View>
      <Avatar did={did} avatarRef={avatarRef} size={compact ? 40 : 48} />
      <TwoLines
        title={name}
        sub={sub}
        titleStyle={[styles.name, compact && T.bodyMedium]}
        subStyle={[compact ? T.tiny : T.caption, { color: subColor }]}
        style={compact ? undefined : styles.texts}
      />
    </Pressable>
  );
}

interface ContactProps extends Pick<Props, 'selected' | 'onPress'> {
  contact: Contact;
}

export function ContactPickRow({ contact, ...props }: ContactProps) {
  const { title, sub } = contactLines(contact);
  const { did, avatarRef } = contact;
  return <PickRow did={did} name={title} sub={sub} avatarRef={avatarRef} compact {...props} />;
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 80,
    paddingHorizontal: S.lg,
  },
  compactRow: { height: 60 },
  pressed: { backgroundColor: C.surfaceLilacSoft },
  tick: {
    alignItems: 'center',
    borderColor: C.switchOff,
    borderRadius: R.pill,
    borderWidth: 1.5,
    height: 24,
    justifyContent: 'center',
    width: 24,
  },
  ticked: { backgroundColor: C.inkAccent, borderColor: C.inkAccent },
  texts: { gap: S.xs },
  name: { ...T.itemTitle, color: C.ink },
});
