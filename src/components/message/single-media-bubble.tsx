import { LinearGradient } from 'expo-linear-gradient';
import { Pressable, StyleSheet, View } from 'react-native';
import { MediaImage } from '@/components/media/media-image';
import { MediaTransferOverlay } from '@/components/media/media-transfer-overlay';
import { MediaVideo } from '@/components/media/media-video';
import { AppText } from '@/components/ui/app-text';
import { ImageView } from '@/platform/views/image-view';
import type { ChatMessage } from '@/services/chat/chat-records';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import {
  BUBBLE_BG_MINE,
  BUBBLE_BG_THEIRS,
  BUBBLE_R,
  BUBBLE_R_TAIL,
  BUBBLE_SHADOW_THEIRS,
  IMG_META_ON_SCRIM,
  IMG_SCRIM_COLORS,
  IMG_SCRIM_H,
  IMG_TIME_LH,
  IMG_TIME_SIZE,
  META_GAP,
} from '@/theme/bubble-metrics';
import { C, FontFamily, R, S } from '@/theme/tokens';
import { MessageReceipt } from './message-receipt';

interface Props {
  message: ChatMessage;
  /** Null if the message's text doesn't describe the file. Only the local copy is shown then. */
  frame: MediaFrame | null;
  time: string;
  /** Whether the message is in a group, where a video shows its sending time in a dark pill. */
  isInGroup: boolean;
  onLongPress: () => void;
  onResend: () => void;
}

export function SingleMediaBubble({
  message,
  frame,
  time,
  isInGroup,
  onLongPress,
  onResend,
}: Props) {
  const { fromMe: mine, mediaUri: localUri, status } = message;
  const isVideo = frame?.mediaType === 'video';
  const shared = { localUri, mine, onLongPress };
  const videoMeta = isVideo && (
    <View style={[styles.meta, isInGroup && styles.metaPill]}>
      <AppText raw style={[styles.time, isInGroup && styles.pillTime]}>
        {time}
      </AppText>
      {mine && <MessageReceipt status={status} onScrim />}
    </View>
  );
  return (
    <View style={[styles.bubble, mine ? styles.mine : styles.theirs]}>
      {isVideo && (
        <MediaVideo
          frame={frame}
          {...shared}
          transferring={status === 'sending' || status === 'failed'}
        />
      )}
      {frame && !isVideo && <MediaImage frame={frame} time={time} status={status} {...shared} />}
      {!frame && localUri && (
        <Pressable
          delayLongPress={280}
          onLongPress={onLongPress}
          onPress={status === 'failed' ? onResend : undefined}
        >
          <ImageView uri={localUri} fit="contain" style={styles.localPicture} />
        </Pressable>
      )}
      <MediaTransferOverlay
        allowPreview={isVideo}
        progress={status === 'sending' ? (message.progress ?? 0) : undefined}
        failed={status === 'failed'}
        onRetry={onResend}
        onLongPress={onLongPress}
      />
      {isInGroup || !isVideo ? (
        videoMeta
      ) : (
        <LinearGradient colors={IMG_SCRIM_COLORS} style={styles.scrim}>
          {videoMeta}
        </LinearGradient>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  bubble: {
    backgroundColor: BUBBLE_BG_THEIRS,
    borderRadius: BUBBLE_R,
    boxShadow: BUBBLE_SHADOW_THEIRS,
    maxWidth: '100%',
    overflow: 'hidden',
  },
  mine: {
    backgroundColor: BUBBLE_BG_MINE,
    borderBottomRightRadius: BUBBLE_R_TAIL,
    boxShadow: 'none',
  },
  theirs: { borderBottomLeftRadius: BUBBLE_R_TAIL },
  localPicture: {
    backgroundColor: C.divider,
    borderRadius: 12,
    height: 200,
    opacity: 0.8,
    width: 200,
  },
  scrim: {
    bottom: 0,
    height: IMG_SCRIM_H,
    left: 0,
    pointerEvents: 'none',
    position: 'absolute',
    right: 0,
  },
  meta: {
    alignItems: 'center',
    bottom: 7,
    flexDirection: 'row',
    gap: META_GAP,
    pointerEvents: 'none',
    position: 'absolute',
    right: 8,
  },
  metaPill: {
    backgroundColor: 'rgba(8,11,20,0.42)',
    borderRadius: R.pill,
    paddingHorizontal: 6,
    paddingVertical: S.xxs,
  },
  time: { color: IMG_META_ON_SCRIM, fontSize: IMG_TIME_SIZE, lineHeight: IMG_TIME_LH },
  pillTime: { fontFamily: FontFamily.monoMedium, fontWeight: 'bold' },
});
