import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconFile16, IconImage16, IconVideo16, IconVoice16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import { MEDIA_LABEL } from '@/services/chat/view/message-labels';
import {
  BUBBLE_BG_MINE,
  BUBBLE_BG_THEIRS,
  META_GAP,
  META_LH,
  META_MINE,
  META_SIZE,
  META_THEIRS,
} from '@/theme/bubble-metrics';
import { C, R, S } from '@/theme/tokens';

const ICONS = { image: IconImage16, video: IconVideo16, voice: IconVoice16, file: IconFile16 };

interface Props {
  frame: MediaFrame;
  mine: boolean;
  time?: string;
  receipt?: ReactNode;
  onLongPress?: () => void;
}

/** Stands in for pictures, videos, voice notes and files until they can be shown. */
export function UnshownMedia({ frame, mine, time, receipt, onLongPress }: Props) {
  const Icon = ICONS[frame.mediaType] ?? IconFile16;
  return (
    <Pressable
      delayLongPress={280}
      onLongPress={onLongPress}
      style={[styles.box, { backgroundColor: mine ? BUBBLE_BG_MINE : BUBBLE_BG_THEIRS }]}
    >
      <View style={[styles.icon, !mine && styles.iconTheirs]}>
        <Icon size={18} color={C.inkAccent} />
      </View>
      <View style={styles.texts}>
        <AppText style={styles.title}>{MEDIA_LABEL[frame.mediaType] ?? MEDIA_LABEL.file}</AppText>
        <AppText style={styles.sub}>暂不可用</AppText>
      </View>
      <View style={styles.meta}>
        <AppText raw style={[styles.time, { color: mine ? META_MINE : META_THEIRS }]}>
          {time}
        </AppText>
        {receipt}
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  box: {
    alignItems: 'center',
    borderRadius: R.lg,
    flexDirection: 'row',
    gap: 10,
    paddingHorizontal: S.md,
    paddingVertical: S.sm,
  },
  icon: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: 19,
    height: 38,
    justifyContent: 'center',
    width: 38,
  },
  iconTheirs: { backgroundColor: C.surfaceLilacSoft },
  texts: { flexShrink: 1, gap: 3 },
  title: { color: C.ink, fontSize: 15, fontWeight: '500', lineHeight: 18 },
  sub: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4 },
  meta: { alignItems: 'center', alignSelf: 'flex-end', flexDirection: 'row', gap: META_GAP },
  time: { fontSize: META_SIZE, lineHeight: META_LH },
});
