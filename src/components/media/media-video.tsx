import { Pressable, StyleSheet } from 'react-native';
import { IconVideo16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import { C, S } from '@/theme/tokens';

interface Props {
  frame: MediaFrame;
  localUri?: string;
  mine: boolean;
  onLongPress?: () => void;
  fill?: boolean;
  contentFit?: 'contain' | 'cover';
  onOpen?: (uri: string) => void;
  asPage?: boolean;
  active?: boolean;
  onPagingLockChange?: (locked: boolean) => void;
}

/** Videos can't be shown yet. */
export const MediaVideo = ({ onLongPress, fill }: Props) => (
  <Pressable
    delayLongPress={280}
    onLongPress={onLongPress}
    style={[styles.box, fill && styles.fill]}
  >
    <IconVideo16 size={28} color={C.textTertiary} />
    <AppText style={styles.label}>暂不可用</AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  box: {
    alignItems: 'center',
    backgroundColor: C.mediaPlaceholder,
    gap: S.xs,
    height: 150,
    justifyContent: 'center',
    width: 200,
  },
  fill: { height: '100%', width: '100%' },
  label: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4 },
});
