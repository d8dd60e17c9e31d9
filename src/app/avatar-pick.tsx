import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { builtinAvatarOf } from '@/components/avatar/builtin-avatar-uri';
import { AVATAR_GROUPS } from '@/components/avatar/builtin-avatars';
import { PickCell } from '@/components/avatar/pick-cell';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { Screen } from '@/components/ui/screen';
import { usePageWidth } from '@/hooks/use-page-width';
import { useRouteParams } from '@/hooks/use-route-params';
import { useT } from '@/i18n/i18n';
import { goBack } from '@/navigation/go-back';
import { BUILTIN_AVATAR_URI_PREFIX } from '@/services/avatar/avatar-ref';
import { putAvatarPickResult } from '@/state/avatar-pick-result';
import { useGroupAvatar } from '@/state/group-avatars';
import { useMyProfile } from '@/state/my-profile';
import { bottomGap, hs } from '@/theme/layout';
import { C, S, T } from '@/theme/tokens';

const COLUMNS = 4;
const SIDE = hs(16);
const GAP = hs(14);

/**
 * Lets the user choose an avatar for themselves or a group. The previous screen gets the result.
 */
export default function AvatarPickScreen() {
  const t = useT();
  const { bottom } = useSafeAreaInsets();
  const current = useCurrentAvatar();
  const [selected, select] = useState(() => builtinAvatarOf(current)?.id);
  const size = Math.floor((usePageWidth() - 2 * SIDE - (COLUMNS - 1) * GAP) / COLUMNS);

  function choose() {
    putAvatarPickResult(`${BUILTIN_AVATAR_URI_PREFIX}${selected}`);
    goBack();
  }

  return (
    <Screen title="选择头像">
      <ScrollView showsVerticalScrollIndicator={false} contentContainerStyle={styles.list}>
        {AVATAR_GROUPS.map(({ slug, title, items }) => (
          <View key={slug} style={styles.group}>
            <AppText role="heading" style={styles.title}>
              {title}
            </AppText>
            <View role="radiogroup" aria-label={t(title)} style={styles.grid}>
              {items.map(({ id, xml }, index) => (
                <PickCell
                  key={id}
                  label={`${t(title)} ${index + 1}`}
                  xml={xml}
                  size={size}
                  selected={id === selected}
                  onPress={() => select(id)}
                />
              ))}
            </View>
          </View>
        ))}
      </ScrollView>
      <View style={[styles.bottom, { paddingBottom: bottomGap(24, bottom) }]}>
        <PrimaryButton
          label="设为头像"
          disabled={!selected}
          variant={selected ? 'solid' : 'muted'}
          radius={12}
          onPress={choose}
        />
      </View>
    </Screen>
  );
}

function useCurrentAvatar(): string | null | undefined {
  const { target, groupId = '' } = useRouteParams<'target' | 'groupId'>();
  const { avatarRef } = useMyProfile();
  const groupAvatar = useGroupAvatar(groupId);
  if (target === 'group') return groupAvatar;
  return target === 'draft' ? null : avatarRef;
}

const styles = StyleSheet.create({
  list: { gap: S.xl, paddingBottom: 102, paddingHorizontal: SIDE, paddingTop: S.lg },
  group: { gap: S.xl },
  title: { ...T.captionMedium, color: C.textSecondary },
  grid: { flexDirection: 'row', flexWrap: 'wrap', gap: GAP },
  /** Presses beside the button have to reach the list behind it. */
  bottom: {
    bottom: 0,
    left: 0,
    paddingHorizontal: hs(31),
    paddingTop: S.md,
    pointerEvents: 'box-none',
    position: 'absolute',
    right: 0,
  },
});
