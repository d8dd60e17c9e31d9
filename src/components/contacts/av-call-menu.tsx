import type { ComponentType } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconAvVideo24, IconAvVoice24 } from '@/components/icons';
import type { IconProps } from '@/components/icons/glyph';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { PageLayer } from '@/components/ui/page-layer';
import { useBackPress } from '@/hooks/use-back-press';
import { usePageWidth } from '@/hooks/use-page-width';
import { C, R, S, T } from '@/theme/tokens';

/** The gap between the pressed button and the menu. */
export const AV_MENU_GAP = 8;

interface Props {
  /** The menu's place in the layer that contains it. */
  top: number;
  left: number;
  onClose: () => void;
  onPick: (media: 'audio' | 'video') => void;
}

/** Offers a voice and a video call, below the tile that was pressed. */
export function AvCallMenu({ top, left, onClose, onPick }: Props) {
  const room = Math.max(0, usePageWidth() - left - S.lg);
  useBackPress(true, onClose);

  return (
    <PageLayer opening="音视频" onClose={onClose} style={styles.layer}>
      <Backdrop onPress={onClose} style={styles.scrim}>
        {/* Catches presses between the menu's rows, which would otherwise close it. */}
        <Backdrop style={[styles.card, { left, maxWidth: room, top }]}>
          <Row Icon={IconAvVoice24} label="语音通话" onPress={() => onPick('audio')} />
          <View style={styles.divider} />
          <Row Icon={IconAvVideo24} label="视频通话" onPress={() => onPick('video')} />
        </Backdrop>
      </Backdrop>
    </PageLayer>
  );
}

interface RowProps {
  Icon: ComponentType<IconProps>;
  label: string;
  onPress: () => void;
}

function Row({ Icon, label, onPress }: RowProps) {
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <Icon color={C.ink} />
      <AppText numberOfLines={1} style={styles.label}>
        {label}
      </AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, zIndex: 100 },
  scrim: { ...StyleSheet.absoluteFill, backgroundColor: 'rgba(0, 0, 0, 0.16)' },
  card: {
    backgroundColor: C.white,
    borderRadius: R.lg,
    boxShadow: '0px 8px 24px rgba(0, 0, 0, 0.12)',
    gap: 14,
    overflow: 'hidden',
    padding: S.lg,
    position: 'absolute',
  },
  row: { alignItems: 'center', flexDirection: 'row', gap: S.md, paddingRight: 48 },
  pressed: { opacity: 0.6 },
  label: { ...T.menuItem, color: C.ink, flexShrink: 1 },
  divider: { backgroundColor: C.divider, height: 1 },
});
