import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { TwoLines } from '@/components/ui/two-lines';
import type { Did } from '@/lib/did';
import { C, S, T } from '@/theme/tokens';

/** The distance from a row's left edge to its text. The lines between rows begin there, too. */
export const RULE_INSET = 66;

interface Props {
  did: Did;
  name: string;
  sub: string;
  avatarRef?: string;
}

export function BlockedUserRow({ did, name, sub, avatarRef }: Props) {
  return (
    <View style={styles.row}>
      <Avatar did={did} avatarRef={avatarRef} size={40} />
      <TwoLines title={name} sub={sub} titleStyle={styles.name} subStyle={styles.sub} />
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    backgroundColor: C.white,
    flexDirection: 'row',
    gap: RULE_INSET - 40 - S.md,
    height: 56,
    paddingHorizontal: S.md,
  },
  name: { ...T.bodyMedium, color: C.ink },
  sub: { ...T.tiny, color: C.textSecondary },
});
