import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Avatar } from '@/components/avatar/avatar';
import { IconMemberRemove20 } from '@/components/icons';
import { AnimatedBottomSheet } from '@/components/ui/animated-bottom-sheet';
import { AppText } from '@/components/ui/app-text';
import { ConfirmDialog } from '@/components/ui/confirm-dialog';
import { useT } from '@/i18n/i18n';
import { C, S } from '@/theme/tokens';

/** The member of a private group whom its owner may remove. The owner doesn't know their DID. */
export interface KickTarget {
  signPub: string;
  pseudonym: string;
}

interface Props {
  target: KickTarget | null;
  onConfirm: () => void;
  onClose: () => void;
}

/** Offers to remove a member of a private group, and asks for confirmation. */
export const PrivacyKickSheet = ({ target, ...props }: Props) =>
  target && <Steps key={target.signPub} target={target} {...props} />;

function Steps({ target, onConfirm, onClose }: Props & { target: KickTarget }) {
  const { signPub, pseudonym } = target;
  const t = useT();
  const { bottom } = useSafeAreaInsets();
  const [isAsking, setIsAsking] = useState(false);

  return (
    <>
      <AnimatedBottomSheet
        visible={!isAsking}
        aria-label={pseudonym}
        backdropColor="rgba(0,0,0,0.35)"
        onBackdropPress={onClose}
        onRequestClose={onClose}
        panelStyle={{ paddingBottom: bottom }}
      >
        <View style={styles.head}>
          <Avatar did={signPub} size={44} />
          <AppText raw numberOfLines={1} style={styles.name}>
            {pseudonym}
          </AppText>
        </View>
        <View style={styles.divider} />
        <Pressable
          aria-label={t('将 {pseudonym} 移出群聊', { pseudonym })}
          role="button"
          onPress={() => setIsAsking(true)}
          style={({ pressed }) => [styles.action, pressed && styles.pressed]}
        >
          <IconMemberRemove20 color={C.danger} />
          <AppText style={styles.remove}>移出群聊</AppText>
        </Pressable>
        <View style={styles.band} />
        <Pressable
          role="button"
          onPress={onClose}
          style={({ pressed }) => [styles.cancel, pressed && styles.pressed]}
        >
          <AppText style={styles.cancelLabel}>取消</AppText>
        </Pressable>
      </AnimatedBottomSheet>
      <ConfirmDialog
        visible={isAsking}
        title={t('将 {pseudonym} 移出群聊？', { pseudonym })}
        message={t('移出后对方将无法查看后续消息。现有的邀请链接也会失效。')}
        confirmLabel={t('移出群聊')}
        cancelLabel={t('取消')}
        onConfirm={onConfirm}
        onCancel={onClose}
      />
    </>
  );
}

const styles = StyleSheet.create({
  head: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 72,
    paddingHorizontal: S.lg,
  },
  name: { color: C.ink, flex: 1, fontSize: 16, fontWeight: '500', lineHeight: 19.2 },
  divider: { backgroundColor: C.divider, height: 1 },
  action: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 52,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  remove: { color: C.danger, fontSize: 16, lineHeight: 19.2 },
  band: { backgroundColor: C.bgPage, height: 8 },
  cancel: { alignItems: 'center', height: 56, justifyContent: 'center' },
  cancelLabel: { color: C.ink, fontSize: 16, lineHeight: 19.2 },
});
