import { StyleSheet, View } from 'react-native';
import { GroupAvatar } from '@/components/avatar/group-avatar';
import { IconLock16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  groupId: string;
  name: string;
  isPrivate: boolean;
  /** The number of members as a translated text. */
  members?: string;
}

export function GroupInfoHeader({ groupId, name, isPrivate, members }: Props) {
  return (
    <View style={styles.column}>
      <GroupAvatar groupId={groupId} size={84} isPrivacy={isPrivate} />
      <View style={styles.texts}>
        <AppText raw role="heading" numberOfLines={2} style={styles.name}>
          {name}
        </AppText>
        {members ? (
          <AppText raw style={styles.members}>
            {members}
          </AppText>
        ) : null}
      </View>
      {isPrivate && (
        <View style={styles.pill}>
          <IconLock16 size={13} color={AMBER} />
          <AppText style={styles.hint}>隐私群 · 成员身份互相隐藏</AppText>
        </View>
      )}
    </View>
  );
}

const AMBER = '#8A6100';

const styles = StyleSheet.create({
  column: { alignItems: 'center', gap: S.md },
  texts: { alignItems: 'center', gap: S.xs },
  name: { ...T.titleSm, color: C.ink, textAlign: 'center' },
  members: { ...T.caption, color: C.textSecondary },
  pill: {
    alignItems: 'center',
    backgroundColor: '#FFF4D1',
    borderRadius: R.pill,
    flexDirection: 'row',
    gap: 6,
    maxWidth: '100%',
    paddingHorizontal: S.md,
    paddingVertical: 6,
  },
  hint: { ...T.tinyMedium, color: AMBER, flexShrink: 1 },
});
