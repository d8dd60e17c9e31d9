import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { GroupAvatar } from '@/components/avatar/group-avatar';
import { AnimatedBottomSheet } from '@/components/ui/animated-bottom-sheet';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { SheetGrabber } from '@/components/ui/sheet-grabber';
import { useLocale, useT } from '@/i18n/i18n';
import { formatGroupJoinPreviewMembers } from '@/lib/group-member-count';
import type { GroupInvitePreview } from '@/state/group-invite-preview';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  preview: GroupInvitePreview;
  /** Whether the request to join the group is running. */
  busy: boolean;
  onClose: () => void;
  onJoin: () => void;
}

export function GroupJoinPreviewSheet({ preview, busy, onClose, onJoin }: Props) {
  const t = useT();
  const { bottom } = useSafeAreaInsets();
  const { groupId, name, link } = preview;
  const subtitle = useSubtitle(preview);
  return (
    <AnimatedBottomSheet
      visible
      aria-label={name || '群聊'}
      statusBarTranslucent
      backdropColor="rgba(0,0,0,0.4)"
      panelStyle={[styles.panel, { paddingBottom: Math.max(50, bottom + 16) }]}
      onBackdropPress={busy ? undefined : onClose}
      onRequestClose={onClose}
    >
      <SheetGrabber style={styles.grabber} />
      <GroupAvatar groupId={groupId} size={64} isPrivacy={link !== undefined} />
      <View style={styles.texts}>
        <AppText raw role="heading" numberOfLines={1} style={styles.name}>
          {name || t('群聊')}
        </AppText>
        {subtitle ? (
          <AppText raw numberOfLines={1} style={styles.subtitle}>
            {subtitle}
          </AppText>
        ) : null}
      </View>
      <View style={styles.button}>
        <PrimaryButton
          aria-label={t('加入群聊')}
          disabled={busy}
          label={busy ? '加入中…' : '加入群聊'}
          onPress={onJoin}
        />
      </View>
    </AnimatedBottomSheet>
  );
}

function useSubtitle({ link, count }: GroupInvitePreview): string | undefined {
  const t = useT();
  const locale = useLocale();
  if (link !== undefined) return t('隐私群 · 成员匿名');
  return count === undefined ? undefined : formatGroupJoinPreviewMembers(count, locale, t);
}

const styles = StyleSheet.create({
  panel: {
    alignItems: 'center',
    borderTopLeftRadius: R.xxl,
    borderTopRightRadius: R.xxl,
    paddingHorizontal: 20,
    paddingTop: S.sm,
  },
  grabber: { marginBottom: S.xl },
  texts: { alignItems: 'center', alignSelf: 'stretch', gap: S.xs, marginVertical: S.lg },
  name: { ...T.titleSm, color: C.ink },
  subtitle: { ...T.caption, color: C.textSecondary },
  button: { alignSelf: 'stretch' },
});
