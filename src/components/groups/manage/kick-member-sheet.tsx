import { useState } from 'react';
import { Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Avatar } from '@/components/avatar/avatar';
import { IconMemberRemove20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { ConfirmDialog } from '@/components/ui/confirm-dialog';
import { PageLayer } from '@/components/ui/page-layer';
import { TwoLines } from '@/components/ui/two-lines';
import { useBackPress } from '@/hooks/use-back-press';
import type { Box } from '@/hooks/use-page-layer';
import { usePersonAvatar, usePersonName } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { type Did, shortDid } from '@/lib/did';
import { C, FontFamily, R, S, T } from '@/theme/tokens';
import { KICK_CARD_H, kickCardTop } from './kick-card-top';

const ACTION_H = 48;

interface Props {
  did: Did;
  /** Position of the member's row on the page, if it is known. */
  row: Box | null;
  /** Removes the member. `name` is the name by which the user knows them. */
  onConfirm: (name: string) => void;
  onClose: () => void;
}

/** Offers to remove a member, beside their row, and asks for confirmation. */
export function KickMemberSheet({ did, row, onConfirm, onClose }: Props) {
  const t = useT();
  const insets = useSafeAreaInsets();
  const { height: pageHeight } = useWindowDimensions();
  const name = usePersonName(did);
  const avatar = usePersonAvatar(did);
  const [isAsking, setAsking] = useState(false);
  useBackPress(true, onClose);

  if (isAsking) {
    return (
      <ConfirmDialog
        visible
        title={t('将 {name} 移出群聊？', { name })}
        message={t(
          '移出后对方将无法查看后续消息。但有邀请链接的人可以再次加入，除非你开启“{setting}”。',
          { setting: t('入群需我确认') },
        )}
        confirmLabel="移出群聊"
        cancelLabel="取消"
        onConfirm={() => onConfirm(name)}
        onCancel={onClose}
      />
    );
  }
  return (
    <PageLayer opening={name} onClose={onClose} style={styles.layer}>
      <Backdrop onPress={onClose} style={styles.scrim}>
        {/* Catches presses beside the card's button, which would otherwise close the card. */}
        <Backdrop style={[styles.card, { top: kickCardTop({ row, pageHeight, insets }) }]}>
          <View style={styles.head}>
            <Avatar {...avatar} size={40} />
            <TwoLines
              title={name}
              sub={name === shortDid(did) ? null : shortDid(did)}
              titleStyle={styles.name}
              subStyle={styles.did}
            />
          </View>
          <Pressable
            role="button"
            onPress={() => setAsking(true)}
            style={({ pressed }) => [styles.action, pressed && styles.pressed]}
          >
            <IconMemberRemove20 color={C.danger} />
            <AppText style={styles.remove}>移出群聊</AppText>
          </Pressable>
        </Backdrop>
      </Backdrop>
    </PageLayer>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, zIndex: 100 },
  scrim: { ...StyleSheet.absoluteFill, backgroundColor: 'rgba(0, 0, 0, 0.4)' },
  card: {
    alignSelf: 'center',
    backgroundColor: C.white,
    borderRadius: R.lg,
    height: KICK_CARD_H,
    overflow: 'hidden',
    position: 'absolute',
    width: 288,
  },
  head: { alignItems: 'center', flex: 1, flexDirection: 'row', gap: S.md, paddingHorizontal: S.lg },
  name: { ...T.bodyMedium, color: C.ink },
  did: { ...T.tinyMono, color: C.textSecondary, fontFamily: FontFamily.monoRegular },
  action: {
    alignItems: 'center',
    borderTopColor: C.divider,
    borderTopWidth: 1,
    flexDirection: 'row',
    gap: S.md,
    height: ACTION_H + 1,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  remove: { ...T.menuItem, color: C.danger },
});
