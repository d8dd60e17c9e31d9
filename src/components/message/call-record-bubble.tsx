import { Pressable, StyleSheet, View } from 'react-native';
import {
  IconRecCall20,
  IconRecCallMissed20,
  IconRecVideo20,
  IconRecVideoMissed20,
} from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { MenuArea } from '@/platform/views/menu-area';
import type { CallRecord } from '@/services/chat/chat-records';
import { describeCallRecord } from '@/services/chat/view/call-record-text';
import { BUBBLE_MAX_W, STREAM_PAD_H } from '@/theme/bubble-metrics';
import { C, R, S } from '@/theme/tokens';

export { describeCallRecord } from '@/services/chat/view/call-record-text';

interface Props {
  data: Pick<CallRecord, 'result' | 'mediaType' | 'durationMs'> & { outgoing: boolean };
  timeText: string;
  /** Calls the other person back. */
  onPress?: () => void;
  onLongPress?: () => void;
}

/** Shows how a call between two people ended. */
export function CallRecordBubble({ data, timeText, onPress, onLongPress }: Props) {
  // The title depends on the current language, which the React Compiler doesn't track.
  'use no memo';
  const t = useT();
  const { title, alert } = describeCallRecord(data);
  const isVideo = data.mediaType === 'video';
  const kind = t(isVideo ? '视频通话' : '语音通话');
  const sub = t('{kind} · {time}', { kind, time: timeText });
  return (
    <View style={[styles.row, data.outgoing && styles.rowOutgoing]}>
      <MenuArea onMenu={onLongPress}>
        <Pressable
          aria-label={onPress && t('{title}，点按回拨', { title: `${title} ${sub}` })}
          delayLongPress={280}
          disabled={!onPress && !onLongPress}
          onLongPress={onLongPress}
          onPress={onPress}
          role={onPress || onLongPress ? 'button' : undefined}
          style={({ pressed }) => [
            styles.bubble,
            data.outgoing && styles.outgoing,
            pressed && styles.pressed,
          ]}
        >
          <View style={[styles.icon, alert && styles.iconAlert]}>
            <CallIcon isVideo={isVideo} alert={alert} />
          </View>
          <View style={styles.texts}>
            <AppText raw style={[styles.title, alert && styles.titleAlert]}>
              {/*
               * The space separates the title from the next line when a screen reader reads both as
               * one text.
               */}
              {`${title} `}
            </AppText>
            <AppText raw style={styles.sub}>
              {sub}
            </AppText>
          </View>
        </Pressable>
      </MenuArea>
    </View>
  );
}

function CallIcon({ isVideo, alert }: { isVideo: boolean; alert: boolean }) {
  const look = { color: alert ? C.danger : C.inkAccent, size: 20 };
  if (isVideo) return alert ? <IconRecVideoMissed20 {...look} /> : <IconRecVideo20 {...look} />;
  return alert ? <IconRecCallMissed20 {...look} /> : <IconRecCall20 {...look} />;
}

const styles = StyleSheet.create({
  row: { alignItems: 'flex-start', paddingHorizontal: STREAM_PAD_H, paddingVertical: 6 },
  rowOutgoing: { alignItems: 'flex-end' },
  bubble: {
    alignItems: 'center',
    backgroundColor: C.dividerAlt,
    borderRadius: R.lg,
    flexDirection: 'row',
    gap: 10,
    maxWidth: BUBBLE_MAX_W,
    minHeight: 54,
    paddingHorizontal: S.md,
    paddingVertical: S.sm,
  },
  outgoing: { backgroundColor: C.surfaceLilac },
  pressed: { opacity: 0.85 },
  icon: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: 19,
    height: 38,
    justifyContent: 'center',
    width: 38,
  },
  iconAlert: { backgroundColor: '#FCE4E4' },
  texts: { flexShrink: 1, gap: 3 },
  title: { color: C.ink, fontSize: 15, fontWeight: '500', lineHeight: 18 },
  titleAlert: { color: C.danger },
  sub: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4 },
});
