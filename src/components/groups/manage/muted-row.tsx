import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import { useEveryMinute } from '@/hooks/use-every-minute';
import { usePersonAvatar, usePersonName } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import { muteRowSub } from '@/services/groups/device-store/group-mute-texts';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  member: GroupMember;
  isFirst: boolean;
  /** Whether a change is being saved. The button is disabled meanwhile. */
  isBusy: boolean;
  onUnmute: () => void;
}

/** A muted member, the time when the mute ends, and a button that ends it now. */
export function MutedRow({ member, isFirst, isBusy, onUnmute }: Props) {
  // The text contains "today" or "tomorrow" and changes with the date, which the React Compiler
  // doesn't track.
  'use no memo';
  useEveryMinute();
  const { memberRef, muteUntil = 0 } = member;
  const t = useT();
  const name = usePersonName(memberRef);
  const avatar = usePersonAvatar(memberRef);
  return (
    <View style={[styles.row, !isFirst && styles.ruled]}>
      <Avatar {...avatar} size={40} />
      <View style={styles.texts}>
        <AppText raw numberOfLines={1} style={styles.name}>
          {name}
        </AppText>
        <AppText numberOfLines={2} style={styles.until}>
          {muteRowSub(muteUntil)}
        </AppText>
      </View>
      <Pressable
        role="button"
        aria-label={`${t('解除')} ${name}`}
        disabled={isBusy}
        hitSlop={S.sm}
        onPress={onUnmute}
        style={({ pressed }) => [styles.button, (pressed || isBusy) && styles.dimmed]}
      >
        <AppText style={styles.label}>解除</AppText>
      </Pressable>
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    minHeight: 64,
    paddingHorizontal: S.lg,
    paddingVertical: S.sm,
  },
  ruled: { borderTopColor: C.divider, borderTopWidth: 1 },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  name: { ...T.bodyMedium, color: C.ink },
  until: { ...T.tiny, color: C.textSecondary },
  button: {
    borderColor: C.borderStrong,
    borderRadius: R.pill,
    borderWidth: 1,
    paddingHorizontal: S.md,
    paddingVertical: 5,
  },
  dimmed: { opacity: 0.5 },
  label: { ...T.captionMedium, color: C.inkAccent },
});
