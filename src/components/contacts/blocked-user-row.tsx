import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import type { Did } from '@/lib/did';
import { C, S, T } from '@/theme/tokens';

/** From the left edge of a row to its texts, under which the rules run. */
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
      <View style={styles.texts}>
        <AppText raw numberOfLines={1} style={styles.name}>
          {name}
        </AppText>
        <AppText raw numberOfLines={1} style={styles.sub}>
          {sub}
        </AppText>
      </View>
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
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  name: { ...T.bodyMedium, color: C.ink },
  sub: { ...T.tiny, color: C.textSecondary },
});
