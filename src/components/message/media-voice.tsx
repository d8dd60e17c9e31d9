import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { IconPause24, IconPlayTri16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { clipTime } from '@/lib/talk-time';
import { Pressable } from '@/platform/views/pressable';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import {
  BUBBLE_PAD_H,
  BUBBLE_PAD_V,
  META_GAP,
  META_LH,
  META_MINE,
  META_SIZE,
} from '@/theme/bubble-metrics';
import { C } from '@/theme/tokens';
import { FailBang } from './fail-bang';
import { useVoiceNote } from './voice/use-voice-note';
import { VoiceWaveform } from './voice/voice-waveform';

const BUTTON = 30;
const GLYPH = 13;

interface Props {
  id: MessageRowId;
  frame: MediaFrame;
  /** Address of the recording's file, if the user recorded it on this device. */
  localUri?: string;
  /** The message's time. */
  meta: string;
  mine: boolean;
  receipt: ReactNode;
  failed: boolean;
  onResend?: () => void;
  onLongPress?: () => void;
}

/** A voice note with a button that plays it. */
export function MediaVoice({ id, frame, localUri, mine, failed, ...props }: Props) {
  const t = useT();
  const { playing, loading, positionMs, hasFailed, toggle } = useVoiceNote(id, frame, localUri);
  const { durationMs = 0 } = frame;
  const menu = { delayLongPress: 280, onLongPress: props.onLongPress };
  const press = failed ? props.onResend : toggle;
  const color = { color: mine ? META_MINE : C.textSecondary };
  const label = playing ? '暂停' : '播放';

  return (
    // The bubble isn't a single element for screen readers, because an iPhone's screen reader
    // wouldn't find the button inside.
    <Pressable
      {...menu}
      accessible={false}
      onPress={failed || hasFailed ? press : undefined}
      style={styles.bubble}
    >
      <Pressable
        {...menu}
        role="button"
        aria-busy={loading}
        aria-label={failed ? t('重试') : `${t(label)} ${secondsLeft(durationMs)}`}
        hitSlop={6}
        onPress={press}
        style={[
          styles.button,
          !mine && styles.buttonTheirs,
          failed && styles.buttonFailed,
          loading && styles.loading,
        ]}
      >
        {failed && <FailBang />}
        {!failed && playing && <IconPause24 size={GLYPH} color={C.inkAccent} />}
        {!failed && !playing && <IconPlayTri16 size={GLYPH} color={C.inkAccent} />}
      </Pressable>
      <View style={styles.sound}>
        <VoiceWaveform
          heard={durationMs > 0 ? positionMs / durationMs : 0}
          playing={playing}
          failed={failed}
        />
        <View style={styles.line}>
          {failed || hasFailed ? (
            <AppText style={[styles.text, styles.failed]}>
              {failed ? '发送失败 · 重试' : '加载失败 · 重试'}
            </AppText>
          ) : (
            <>
              <AppText raw numberOfLines={1} style={[styles.text, styles.left, color]}>
                {secondsLeft(durationMs - positionMs)}
              </AppText>
              <AppText raw style={[styles.text, color]}>{`· ${props.meta}`}</AppText>
              {props.receipt}
            </>
          )}
        </View>
      </View>
    </Pressable>
  );
}

/** The remaining time, rounded to whole seconds. Even the shortest notes show one second. */
const secondsLeft = (ms: number): string => clipTime(Math.max(1, Math.round(ms / 1000)));

const styles = StyleSheet.create({
  bubble: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: 10,
    paddingHorizontal: BUBBLE_PAD_H,
    paddingVertical: BUBBLE_PAD_V,
  },
  button: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: BUTTON / 2,
    height: BUTTON,
    justifyContent: 'center',
    width: BUTTON,
  },
  buttonTheirs: { backgroundColor: '#EEF0FF' },
  buttonFailed: { backgroundColor: C.danger },
  loading: { opacity: 0.5 },
  sound: { flexShrink: 1, gap: 4, width: 148 },
  line: { alignItems: 'center', flexDirection: 'row', gap: META_GAP },
  text: { fontSize: META_SIZE, lineHeight: META_LH },
  left: { flex: 1 },
  failed: { color: C.danger },
});
